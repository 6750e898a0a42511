/*
 * Drives the updater with a fake client whose events the test sends by hand, and with the recorded
 * desktop's boxes and page messages as evidence. The cases follow a check through its possible
 * ends: no client, development build, offer, refused offer and failure. What they compare most
 * closely is whether the user asked, since that decides if a box appears.
 */
import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { openTestDesktop } from "../../testing/desktop.ts";
import type { UpdateClient } from "../toolkit/platform.ts";
import { setupUpdaterIPC } from "./updater.ts";

/** An update client of which the test decides what it finds. The running version is 1.0.0. */
function recordClient(find: (emit: EventEmitter["emit"]) => void = () => {}) {
  // The find function runs inside check and gets emit, so it can announce a result before the
  // check's promise settles, or throw to make the check reject.
  const events = new EventEmitter();
  const emit = events.emit.bind(events);
  const client = {
    configure: vi.fn(),
    check: vi.fn(async () => find(emit)),
    download: vi.fn(async () => {}),
    quitAndInstall: vi.fn(),
    // Numeric collation compares the parts as numbers, so 1.10.0 comes after 1.9.0, which plain
    // text order would reverse.
    compare: (one: string, other: string) => one.localeCompare(other, "en", { numeric: true }),
    on: (event: string, callback: (data: never) => void) => {
      events.on(event, callback as () => void);
      return () => {};
    },
  } satisfies UpdateClient;
  return { client, emit };
}

async function openUpdater(client: UpdateClient | null, packaged = true) {
  const { context, ...desk } = await openTestDesktop();
  // Copies the platform with another client and packaged flag, so the desktop's own object stays
  // as it was. The dialogs are still the recorded ones, which is why titles can read them.
  const platform = { ...context.platform, updates: client, app: { ...context.platform.app, packaged } };
  const updater = setupUpdaterIPC({ ...context, platform });
  updater.setupAutoUpdater();
  const titles = () => desk.record.messages.map(({ title }) => title);
  return { ...desk, ...updater, titles };
}

test("without an update client every check says so, in a box only when the user has asked", async () => {
  const { call, checkForAppUpdates, titles } = await openUpdater(null);
  expect(await checkForAppUpdates()).toEqual({ ok: false, reason: "unavailable" });
  expect(titles()).toEqual([]);
  // The page's request counts as asked by the user, unlike the bare call above, so the same
  // outcome now brings a box.
  expect(await call("check-for-updates")).toEqual({ ok: false, reason: "unavailable" });
  expect(titles()).toEqual(["Updater unavailable"]);
  expect(await call("get-updater-state")).toMatchObject({ status: "unavailable", currentVersion: "1.0.0" });
  expect(await call("get-app-version")).toMatchObject({ version: "1.0.0", buildId: null, hasTray: false });
});

test("a build in its sources asks nobody", async () => {
  const { client } = recordClient();
  const { checkForAppUpdates, titles, state } = await openUpdater(client, false);
  expect(await checkForAppUpdates({ manual: true })).toEqual({ ok: false, reason: "development-build" });
  expect(client.check).not.toHaveBeenCalled();
  expect([titles(), state().status]).toEqual([["Updater disabled in development"], "dev-skipped"]);
});

test("a newer version is downloaded and installed only when the user wants it", async () => {
  const { client, emit } = recordClient((tell) => tell("available", { version: "1.1.0" }));
  const { checkForAppUpdates, answers, titles, state, record } = await openUpdater(client);
  // The recorded desktop cancels by default, which here means Later, so the offer is shown and
  // nothing is downloaded.
  await checkForAppUpdates();
  await vi.waitFor(() => expect(titles()).toEqual(["Update available"]));
  expect(client.download).not.toHaveBeenCalled();
  expect(state()).toMatchObject({ status: "available", availableVersion: "1.1.0" });

  // Button 0 is the accepting one in both questions, so this also agrees to the restart further
  // down.
  answers.message = () => 0;
  // The declined offer left the status at available, which isn't busy, so a second check may run
  // and offer again.
  await checkForAppUpdates();
  await vi.waitFor(() => expect(client.download).toHaveBeenCalled());
  // The percentage is rounded for the page, 41.6 to 42.
  emit("progress", { percent: 41.6, transferred: 5, total: 12, bytesPerSecond: 1 });
  expect(record.sent.at(-1)).toMatchObject({
    channel: "updater-status",
    data: { status: "downloading", progress: { percent: 42 } },
  });
  expect(await checkForAppUpdates()).toMatchObject({ reason: "busy", state: { status: "downloading" } });
  emit("downloaded", { version: "1.1.0" });
  await vi.waitFor(() => expect(client.quitAndInstall).toHaveBeenCalled());
});

// The same version, an older one, and a newer one with a trailing space, which fails the
// comparison with its trimmed self.
for (const version of ["1.0.0", "0.9.0", "1.1.0 "]) {
  test(`an offer of "${version}" is none, whether it was found or is there already`, async () => {
    const { client, emit } = recordClient((tell) => tell("available", { version }));
    const { checkForAppUpdates, titles, state } = await openUpdater(client);
    await checkForAppUpdates({ manual: true });
    expect(state()).toMatchObject({ status: "not-available", availableVersion: null });
    emit("downloaded", { version });
    expect(state()).toMatchObject({ status: "not-available", downloadedVersion: null });
    // Even a user who asked gets no box for a refused offer; only the state changes.
    expect(titles()).toEqual([]);
  });
}

test("a failure is told once to a user who has asked, and to nobody else", async () => {
  const { client, emit } = recordClient((tell) => {
    // The failure arrives twice, as an event and as a rejection. The event uses up the user's
    // request, so the rejection finds nobody waiting and one box remains.
    tell("error", new Error("no line"));
    throw new Error("no line");
  });
  const { checkForAppUpdates, titles, state } = await openUpdater(client);
  expect(await checkForAppUpdates()).toEqual({ ok: false, reason: "error", error: "no line" });
  expect(titles()).toEqual([]);
  await checkForAppUpdates({ manual: true });
  expect(titles()).toEqual(["Update check failed"]);
  expect(state()).toMatchObject({ status: "error", lastError: "no line" });

  // The program's own check comes while the user waits for theirs.
  client.check.mockImplementation(() => new Promise(() => {}));
  // This check never settles, so the status stays at checking and the next one must find the
  // updater busy.
  void checkForAppUpdates({ manual: true });
  expect(await checkForAppUpdates()).toMatchObject({ reason: "busy" });
  // The busy check in between was not manual and must not have cleared the user's request, or this
  // event would bring no box.
  emit("not-available");
  await vi.waitFor(() => expect(titles().at(-1)).toBe("No update available"));
});
