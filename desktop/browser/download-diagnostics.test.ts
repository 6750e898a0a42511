/*
 * Tests the recorder and its text form together, with an event emitter in place of the platform.
 * openTab builds a recorder over that emitter and hands back functions that emit requests and
 * downloads; the tests start a recording, emit, move the clock and read the snapshot or the text.
 * The recorder's clock stands still unless a test advances it, so exact millisecond values can be
 * expected.
 */
import { createHash } from "node:crypto";
import { EventEmitter } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Download, TabBrowser, TabRequest, TabView } from "../toolkit/platform.ts";
import { createBrowserDownloadDiagnostics } from "./download-diagnostics.ts";
import { formatBrowserDownloadDiagnostics } from "./download-diagnostics-text.ts";

const PAGE = "https://www.thingiverse.com/thing:1";
const FILE = "https://cdn.thingiverse.com/secret-name.stl?key=secret";

// The recorder measures time with performance.now and sets its limit with setTimeout, so both have
// to move together when a test advances the clock.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] }));
afterEach(() => void vi.useRealTimers());

/** A tab whose requests and downloads go as the test says. */
function openTab(shownUrl = PAGE, options?: { loopbackOrigin: string }) {
  const events = new EventEmitter();
  // Hands back a function that removes the listener, as the recorder expects from the platform.
  // The test of the time limit relies on it to see that no listener is left.
  const listen = (event: string) => (callback: (...news: unknown[]) => void) => {
    events.on(event, callback);
    return () => events.off(event, callback);
  };
  const view = { onRequestEnd: listen("request") } as unknown as TabView;
  const tabBrowser = { onDownload: listen("download") } as unknown as TabBrowser;
  const diagnostics = createBrowserDownloadDiagnostics(tabBrowser, options);
  const text = () => formatBrowserDownloadDiagnostics(diagnostics.snapshot()).split("\n");
  return { ...diagnostics, tab: { view, shownUrl }, events, text, request, download };

  function request(values: Partial<TabRequest> = {}): void {
    // The id 7 is what shows up as r=7 in the expected lines. Given values are spread last and
    // replace the defaults.
    events.emit("request", { id: 7, method: "GET", url: FILE, status: 200, error: null, ...values });
  }

  /** Answers how to end it. */
  function download(url: string, from: TabView | null = view): (end: string) => void {
    // Each download has its own emitter, so ending one leaves the others pending.
    const ends = new EventEmitter();
    const onEnd: Download["onEnd"] = (callback) => void ends.once("end", callback);
    events.emit("download", { url, tab: from, onEnd });
    return (end) => ends.emit("end", end);
  }
}

/**
 * Twelve hex digits, the same cut that the text form makes.
 */
const hashStart = (path: string) => createHash("sha256").update(path).digest("hex").slice(0, 12);

test("what a tab does is told in short lines, failures first, without a word of the site", () => {
  const { start, stop, tab, text, request, download } = openTab();
  expect(text().slice(0, 3)).toEqual([
    "capture=NONE state=NOT_STARTED stop=UNKNOWN",
    "ms=0 total=0 shown=0 omitted=0",
    "unsupported=0 dropped=0 errors=0 unfinished=0 pending=0",
  ]);
  expect(start(tab)).toBe(true);
  vi.advanceTimersByTime(20);
  // Adds up to the 17 events expected below: ten GET 200, one 404, two download beginnings, one
  // end, one HEAD 403 and two errors. The POST and the other host only raise unsupported to 2.
  for (let times = 0; times < 10; times++) request();
  request({ status: 404 });
  const end = download(FILE);
  download(`blob:${PAGE}/secret`);
  // Comes from no tab, so it is passed over without raising any counter.
  download(FILE, null);
  end("interrupted");
  request({ method: "HEAD", status: 403 });
  request({ status: null, error: "net::ERR_TIMED_OUT" });
  // Neither value may get through: 999 is no HTTP status and is shown as "-", and the unlisted
  // error text becomes OTHER.
  request({ status: 999, error: "secret" });
  request({ method: "POST" });
  request({ url: "https://secret.example/" });
  expect(text()[0]).toMatch(/^capture=[0-9a-f-]{36} state=RUNNING stop=UNKNOWN$/);
  vi.advanceTimersByTime(5);
  stop();
  // Neither these 5 ms nor the request after them may count: the report stays at 20 + 5 = 25 ms
  // and 17 events.
  vi.advanceTimersByTime(5);
  request();
  const file = `p=${hashStart("/secret-name.stl")}`;
  const host = "cdn.thingiverse.com";
  const lines = text();
  expect(lines[0]).toMatch(/state=STOPPED stop=USER_STOP$/);
  // Two errors, the failed HEAD, three download events and the 404 take seven of the twelve lines.
  // That leaves room for five of the ten successes, hence omitted=5. The blob download never
  // ended, hence unfinished=1.
  expect(lines.slice(1)).toEqual([
    "ms=25 total=17 shown=12 omitted=5",
    "unsupported=2 dropped=0 errors=0 unfinished=1 pending=0",
    "zipData=UNKNOWN; bounded metadata only; unobserved does not mean absent; path hash prefix=12",
    `20ms ERROR GET - ${host} ${file} r=7 d=0 net::ERR_TIMED_OUT -`,
    `20ms ERROR GET - ${host} ${file} r=7 d=0 OTHER -`,
    `20ms HTTP HEAD 403 ${host} ${file} r=7 d=0 - -`,
    `20ms DOWNLOAD - - ${host} ${file} r=0 d=1 - -`,
    `20ms DOWNLOAD - - www.thingiverse.com p=${hashStart("/thing:1")} r=0 d=2 - -`,
    "20ms DONE - - OTHER p=- r=0 d=1 - interrupted",
    `20ms HTTP GET 404 ${host} ${file} r=7 d=0 - -`,
    ...Array(5).fill(`20ms HTTP GET 200 ${host} ${file} r=7 d=0 - -`),
  ]);
});

test("only pages of the site are recorded, and only once", () => {
  const loopbackOrigin = "http://127.0.0.1:4000";
  const addresses: [address: string, isRecorded: boolean][] = [
    ["https://thingiverse.com/", true],
    ["https://api.thingiverse.com/things", true],
    [`${loopbackOrigin}/thing`, true],
    ["http://127.0.0.1:4001/thing", false],
    ["http://www.thingiverse.com/", false],
    ["https://www.thingiverse.com:8443/", false],
    ["https://me@www.thingiverse.com/", false],
    ["https://thingiverse.com.example/", false],
    [PAGE + "a".repeat(8192), false],
    ["", false],
  ];
  for (const [address, isRecorded] of addresses) {
    const { start, stop, tab } = openTab(address, { loopbackOrigin });
    expect(start(tab), address).toBe(isRecorded);
    stop();
    // A refused start leaves no report behind, so a second try with a good address works. After a
    // successful one the report stays even when stopped, and the same second try is refused.
    expect(start({ ...tab, shownUrl: PAGE }), address).toBe(!isRecorded);
  }
});

test("a recording ends after five minutes, even when no timer tells so, and listens no more", () => {
  // In the second round setTimeout is real and doesn't fire within the test, so only the elapsed
  // time can end the recording.
  for (const clocks of [["setTimeout", "clearTimeout", "performance"], ["performance"]] as const) {
    vi.useRealTimers();
    vi.useFakeTimers({ toFake: [...clocks] });
    const { start, tab, events, request, snapshot } = openTab();
    start(tab);
    vi.advanceTimersByTime(299_999);
    request();
    vi.advanceTimersByTime(1);
    // Arrives at exactly 300,000 ms. With the timer faked the recording is already over; without
    // it, this request is what makes the recorder notice, and it isn't recorded either way.
    request();
    expect(events.eventNames()).toEqual([]);
    expect(snapshot()).toMatchObject({
      running: false,
      stopReason: "TIME_LIMIT",
      events: [{ kind: "request-completed" }],
    });
  }
});

test("what is too much is counted, not kept", () => {
  const { start, tab, request, download, snapshot } = openTab();
  start(tab);
  // The first 200 beginnings fill the event list and the set of followed downloads. The 201st is
  // counted twice, once for its event and once for not being followed, and the request makes the
  // third.
  for (let times = 0; times < 201; times++) download(FILE);
  request();
  expect(snapshot()).toMatchObject({ droppedEvents: 3, pendingDownloads: 200, running: true });
});

test("a fault of the recording ends it, and reaches nobody else", () => {
  const { start, tab, events, snapshot } = openTab();
  start(tab);
  events.emit("download", { url: FILE, tab: tab.view }); // can't be followed
  expect(snapshot()).toMatchObject({ running: false, observerErrors: 1, stopReason: "OBSERVER_ERROR" });

  // Here the first listener already fails to attach, so start itself has to answer false instead
  // of throwing.
  const broken = openTab();
  const view = {
    onRequestEnd: () => {
      throw new Error("gone");
    },
  } as unknown as TabView;
  expect(broken.start({ ...broken.tab, view })).toBe(false);
  expect(broken.snapshot()).toMatchObject({ observerErrors: 1, stopReason: "ATTACH_FAILED" });
});
