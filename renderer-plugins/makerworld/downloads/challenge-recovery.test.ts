import { expect, onTestFinished, test, vi } from "vitest";
import { startPlugin } from "../host-stand-in.ts";
import type {
  MakerWorld,
  MakerWorldDownloadOutcome,
  MakerWorldQueueItem,
  MakerWorldRecoveryTarget,
} from "../makerworld.ts";

const page = window as unknown as {
  openBrowserTab?: (key: string, url: string) => Promise<unknown>;
  desktopBridge?: { browserWorkspace?: object };
};
const challenge = { upstreamStatus: 418, code: "MAKERWORLD_CHALLENGE_REQUIRED" };
const complete: MakerWorldDownloadOutcome = { profileOutcome: "complete", confirmed: 1, total: 1 };

/** What a download that begins now would hand over. */
function targetOf(plugin: MakerWorld, changes: Partial<MakerWorldRecoveryTarget> = {}): MakerWorldRecoveryTarget {
  const [attempt, epoch] = [++plugin._downloadAttempt, plugin._downloadEpoch];
  return { kind: "grab", id: "5", slug: "fox", region: "china", attempt, epoch, ...changes };
}
function queue(plugin: MakerWorld): MakerWorldQueueItem {
  const item: MakerWorldQueueItem = {
    id: "5",
    region: "china",
    status: "failed",
    source: "update",
    addedAt: 1,
    error: "418",
  };
  plugin._queue = { items: [item], running: false, paused: true };
  return item;
}
const button = (plugin: MakerWorld, name: string) => plugin._q<HTMLButtonElement>(`mwp-recovery-${name}`)!;
const isOffered = (plugin: MakerWorld) => plugin._q("mwp-download-recovery")?.hidden === false;

const refusedOffers: [about: string, error: object, changes: Partial<MakerWorldRecoveryTarget>][] = [
  ["another failure", { upstreamStatus: 404 }, {}],
  ["a download before the last one", challenge, { attempt: 0 }],
  ["a download from before a restart", challenge, { epoch: {} }],
  ["a number that no page can have", challenge, { id: "05" }],
  ["a number that is too long", challenge, { id: "1".repeat(21) }],
];
for (const [about, error, changes] of refusedOffers) {
  test(`${about} is not offered again`, async () => {
    const { plugin } = await startPlugin();
    await plugin._offerDownloadRecovery(error, targetOf(plugin, changes));
    expect(plugin._downloadRecovery).toBeNull();
  });
}

test("a refused download is offered again, as soon as everything else has stopped", async () => {
  const { plugin } = await startPlugin();
  plugin._queue.running = true;
  await plugin._offerDownloadRecovery({ upstreamStatus: 418 }, targetOf(plugin, { slug: "a/b" }));
  expect(plugin._downloadRecovery).toMatchObject({ id: "5", slug: "", messageKey: "makerworld.requestBlocked" });
  expect(isOffered(plugin)).toBe(true);
  expect(button(plugin, "retry").disabled).toBe(true);
  plugin._queue.running = false;
  plugin._renderDownloadRecovery();
  expect(button(plugin, "retry").disabled).toBe(false);
  button(plugin, "later").click();
  expect(isOffered(plugin)).toBe(false);
});

test("the website is shown in the place of the drawer, and the offer stays", async () => {
  const { plugin, host } = await startPlugin();
  await plugin._offerDownloadRecovery(challenge, targetOf(plugin));
  page.openBrowserTab = vi.fn(async () => true);
  page.desktopBridge = {};
  onTestFinished(() => void delete page.desktopBridge);
  await plugin._openVerificationWebsite();
  expect(page.openBrowserTab).not.toHaveBeenCalled(); // it would leave the library for nothing
  page.desktopBridge = { browserWorkspace: {} };
  page.openBrowserTab = vi.fn(async () => false);
  await plugin._openVerificationWebsite();
  delete page.openBrowserTab;
  await plugin._openVerificationWebsite();
  expect(host.ui.notify.mock.calls).toEqual(Array(3).fill(["makerworld.verificationWebsiteUnavailable", "warning"]));
  expect(plugin._panel!.hidden).toBe(false);

  page.openBrowserTab = vi.fn(async () => true);
  await plugin._openVerificationWebsite();
  expect(page.openBrowserTab).toHaveBeenCalledWith("makerworld-verification", "https://makerworld.com.cn/zh/models/5");
  expect(plugin._panel!.hidden).toBe(true);
  await plugin._open();
  expect(isOffered(plugin)).toBe(true);
});

test("a download that works the second time ends its offer, and the queue stays paused", async () => {
  const { plugin, host } = await startPlugin();
  const item = queue(plugin);
  await plugin._offerDownloadRecovery(challenge, targetOf(plugin, { kind: "queue", queueItem: item }));
  let end: (outcome: MakerWorldDownloadOutcome) => void = () => {};
  plugin._grabOne = vi.fn(() => new Promise<MakerWorldDownloadOutcome>((resolve) => (end = resolve)));
  const retry = plugin._retryDownloadRecovery();
  expect(button(plugin, "retry").textContent).toBe("makerworld.downloading");
  button(plugin, "later").click();
  await plugin._retryDownloadRecovery();
  expect(plugin._grabOne).toHaveBeenCalledOnce();

  end({ ...complete, duplicate: true });
  await retry;
  expect(item).toMatchObject({ status: "skipped" });
  expect(item.error).toBeUndefined();
  expect([plugin._queue.paused, isOffered(plugin)]).toEqual([true, false]);
  expect(host.ui.notify).toHaveBeenLastCalledWith("makerworld.recoveryDownloadComplete", "success");
});

test("an offer outlives a second try that fails or that another download overtakes", async () => {
  const { plugin, host } = await startPlugin();
  await plugin._offerDownloadRecovery(challenge, targetOf(plugin, { kind: "detail", modelId: "asset" }));
  const download = vi.fn(async (): Promise<MakerWorldDownloadOutcome> => Promise.reject(new Error("Offline")));
  plugin._downloadExistingModel = download;
  await plugin._retryDownloadRecovery();
  const sourceUrl = "https://makerworld.com.cn/en/models/5";
  expect(download).toHaveBeenCalledWith({ modelId: "asset", sourceUrl, recoveryOwner: plugin._downloadRecovery });
  expect(host.ui.notify.mock.calls).toEqual([["Offline", "warning"]]);

  download.mockImplementation(async () => {
    plugin._downloadAttempt++;
    return complete;
  });
  await plugin._retryDownloadRecovery();
  expect(host.ui.notify).toHaveBeenCalledOnce();
  expect([isOffered(plugin), button(plugin, "retry").disabled]).toEqual([true, false]);
});

test("what is no longer in the queue isn't downloaded again", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["china"] });
  const queueItem = queue(plugin);
  await plugin._offerDownloadRecovery(challenge, targetOf(plugin, { kind: "queue", queueItem }));
  plugin._queue.items = [];
  await plugin._retryDownloadRecovery();
  expect(isOffered(plugin)).toBe(false);
  expect(host.outside).not.toHaveBeenCalled();
});
