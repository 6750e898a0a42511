import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder } from "../../../testing/folders.ts";
import { killAtRandomMoments } from "../../../testing/kill-harness.ts";
import { takeInstanceLock } from "./instance-lock.ts";

/** A Mac's lock has a file, which works here, too. */
const platforms = ["linux", "darwin"] as const;

function start(folder: string, name: string, platform: NodeJS.Platform) {
  const heard: unknown[] = [];
  const release = new AbortController();
  onTestFinished(() => release.abort());
  const take = takeInstanceLock(folder, { name }, (data) => heard.push(data), release.signal, platform);
  return { heard, take, release: () => release.abort() };
}

for (const platform of platforms) {
  test(`of two launches at once, one gets the lock and hears of the other (${platform})`, async () => {
    const folder = join(createTestFolder(), "lock");
    const launches = ["first", "second"].map((name) => start(folder, name, platform));
    const areHolders = await Promise.all(launches.map(({ take }) => take));
    expect(areHolders.toSorted()).toEqual([false, true]);
    const holder = launches[areHolders.indexOf(true)]!;
    const other = { name: areHolders[0] ? "second" : "first" };
    await vi.waitFor(() => expect(holder.heard).toEqual([other]));

    expect(await start(join(folder, "another"), "third", platform).take).toBe(true);
    holder.release();
    expect(await start(folder, "next", platform).take).toBe(true);
  });

  test(`a launch that was killed leaves the lock to the next one (${platform})`, async () => {
    const folder = createTestFolder();
    await killAtRandomMoments({
      script: `
        import { takeInstanceLock } from "./dist/desktop/toolkit/browser/instance-lock.js";
        const [, folder, platform] = process.argv;
        console.log(await takeInstanceLock(folder, {}, () => {}, new AbortController().signal, platform));
        setInterval(() => {}, 1000);
      `,
      args: [folder, platform],
      longestMs: 1,
      async check({ wasKilled, output }) {
        expect([wasKilled, output]).toEqual([true, "true\n"]);
        const next = start(folder, "next", platform);
        expect(await next.take).toBe(true);
        next.release();
      },
    });
  });
}
