import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { getMountStatus, mountVault, unmountVault } from "./vfs-mount.ts";

beforeEach(() => void vi.spyOn(console, "log").mockReturnValue());
afterEach(() => {
  vi.doUnmock("fuse-native");
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const run = promisify(execFile);
/**
 * This process serves the drive, so only others may look at it. The shell itself enters the folder: with `cwd`, Node
 * would wait for the new process, which waits for the drive.
 */
const inFolder = (folder: string, command: string) => ["-c", `cd "$0" && { ${command}; }`, folder];
const shell = async (command: string, folder: string) => (await run("sh", inFolder(folder, command))).stdout;

/** The test's own try, with nothing of ours: in many containers the device is there, but nobody may mount. */
async function canMount(): Promise<boolean> {
  const folder = mkdtempSync(join(tmpdir(), "plivora-fuse-"));
  try {
    const { default: Fuse } = await import("fuse-native");
    await run("fusermount", ["-V"]);
    const drive = new Fuse(folder, {}, { mkdir: true, timeout: false });
    await promisify(drive.mount.bind(drive))();
    await promisify(drive.unmount.bind(drive))();
    return true;
  } catch {
    return false;
  } finally {
    rmdirSync(folder);
  }
}

function openLibrary() {
  const { db, DIRS } = openAssetLibrary();
  putFile(join(DIRS.downloads, "gear", "x.stl"), "solid gear");
  addAsset(db, { id: "a", name: "a/b", folder: "gear", files: [{ localName: "x.stl", downloaded: true }] });
  return { db, downloadsDir: DIRS.downloads };
}

const isPossible = await canMount();

test.skipIf(!isPossible)("other programs read the mounted drive, and can't write there", async () => {
  const library = openLibrary();
  const big = Buffer.alloc(3_000_001, "0123456789abcdef!");
  putFile(join(library.downloadsDir, "big.bin"), big);
  addAsset(library.db, { id: "big", files: [{ localName: "big.bin", downloaded: true }] });
  // Not in a folder that is removed with all its content: this process would wait for its own drive.
  const mountPoint = mkdtempSync(join(tmpdir(), "plivora-$(drive)-"));
  try {
    expect(await mountVault({ ...library, mountPoint })).toEqual({ ok: true, mountPoint });
    expect(await mountVault({ ...library, mountPoint: "/elsewhere" })).toEqual({ ok: true, mountPoint, already: true });
    expect(getMountStatus()).toEqual({ mounted: true, mountPoint, driver: "fuse" });

    expect(await shell("find . | sort", mountPoint)).toBe(
      [".", "./All Assets", "./All Assets/a_b.stl", "./All Assets/big.bin", "./Collections", "./Orphaned", ""].join(
        "\n",
      ),
    );
    expect(await shell("cat 'All Assets/a_b@v3.stl'; stat -c ' %A %s' 'All Assets/a_b.stl'", mountPoint)).toBe(
      "solid gear -r--r--r-- 10\n",
    );
    await run("cmp", [join(mountPoint, "All Assets/big.bin"), join(library.downloadsDir, "big.bin")]);

    for (const attempt of ["echo x >> a_b.stl", "echo x > new.stl", "rm -f a_b.stl", "mv a_b.stl b.stl", "mkdir new"]) {
      await expect(shell(attempt, join(mountPoint, "All Assets")), attempt).rejects.toThrow("Command failed");
    }
    expect(await shell("cat x.stl", join(library.downloadsDir, "gear"))).toBe("solid gear");

    const reader = spawn("sh", inFolder(mountPoint, "exec 3< 'All Assets/a_b.stl'; echo open; read wait"));
    await once(reader.stdout, "data");
    expect(await unmountVault()).toMatchObject({ ok: false, reason: expect.stringContaining("busy") });
    expect(getMountStatus().mounted).toBe(true);
    reader.stdin.end();
    await once(reader, "close");
  } finally {
    await vi.waitFor(async () => expect(await unmountVault()).toEqual({ ok: true }), { timeout: 300_000 });
    rmdirSync(mountPoint);
  }
  expect(getMountStatus()).toEqual({ mounted: false, mountPoint: null, driver: null });
});

test.skipIf(!isPossible)("the drive can be mounted again after the user has ejected it", async () => {
  const library = openLibrary();
  const mountPoint = mkdtempSync(join(tmpdir(), "plivora-drive-"));
  for (const eject of [() => run("fusermount", ["-u", mountPoint]), () => undefined]) {
    expect(await mountVault({ ...library, mountPoint })).toEqual({ ok: true, mountPoint });
    await eject();
    expect(await unmountVault()).toEqual({ ok: true });
  }
  rmdirSync(mountPoint);
});

test.skipIf(!isPossible)("the drive takes the place of one whose process was killed", async () => {
  const mountPoint = mkdtempSync(join(tmpdir(), "plivora-drive-"));
  const killed = `
    const Fuse = require("fuse-native");
    new Fuse(process.argv[1], {}, { timeout: false }).mount(() => process.kill(process.pid, "SIGKILL"));
  `;
  await expect(run(process.execPath, ["-e", killed, mountPoint])).rejects.toMatchObject({ signal: "SIGKILL" });
  expect(await mountVault({ ...openLibrary(), mountPoint })).toEqual({ ok: true, mountPoint });
  expect(await shell("ls", mountPoint)).toBe("All Assets\nCollections\nOrphaned\n");
  expect(await unmountVault()).toEqual({ ok: true });
  rmdirSync(mountPoint);
});

test("without a driver nothing is mounted, and a hint names what is missing", async () => {
  vi.doMock("fuse-native", () => {
    throw new Error("libfuse.so.2: cannot open shared object file");
  });
  const drive = { ...openLibrary(), mountPoint: createTestFolder() };
  const answer = await mountVault(drive);
  expect(answer).toMatchObject({ ok: false, reason: "fuse_unavailable", hint: expect.stringContaining("fuse3") });
  vi.stubGlobal("process", { ...process, platform: "win32" });
  expect(await mountVault(drive)).toMatchObject({ ok: false, reason: "dokan_unavailable" });
  expect(await unmountVault()).toEqual({ ok: false, reason: "not_mounted" });
});
