/*
 * Keeps one time-limited recording of a tab's finished requests and its downloads. start attaches
 * the listeners and a timer; each piece of news then passes through record, which checks the time
 * limit and catches faults, to a note function that reduces it to an endpoint and appends it. stop
 * freezes the report and detaches everything, while snapshot can be read at any time. All
 * functions share one report, which is never reset.
 */
import { createHash, randomUUID } from "node:crypto";
import type { Download, TabBrowser, TabRequest, TabView } from "../toolkit/platform.ts";
import { CONTENT_HOST, DOCUMENT_HOSTS, isOnHost, LONGEST_URL } from "./browser-resource-status.ts";

/**
 * Whole host names, which endpointOf passes to isOnHost. Requests to other hosts only raise a
 * counter.
 */
const HOSTS = [...DOCUMENT_HOSTS, "api.thingiverse.com", CONTENT_HOST];
/**
 * An error is kept only if it equals one of these strings exactly, so free text can't get into a
 * report.
 */
const ERRORS = [
  "net::ERR_ABORTED",
  "net::ERR_FAILED",
  "net::ERR_CONNECTION_RESET",
  "net::ERR_CONNECTION_REFUSED",
  "net::ERR_CONNECTION_CLOSED",
  "net::ERR_NAME_NOT_RESOLVED",
  "net::ERR_TIMED_OUT",
  "net::ERR_CONNECTION_TIMED_OUT",
  "net::ERR_INTERNET_DISCONNECTED",
  "net::ERR_BLOCKED_BY_CLIENT",
  "net::ERR_BLOCKED_BY_RESPONSE",
  "net::ERR_CERT_AUTHORITY_INVALID",
  "net::ERR_CERT_DATE_INVALID",
  "net::ERR_SSL_PROTOCOL_ERROR",
  "net::ERR_EMPTY_RESPONSE",
  "net::ERR_HTTP_RESPONSE_CODE_FAILURE",
  "net::ERR_CONTENT_DECODING_FAILED",
  "net::ERR_NETWORK_CHANGED",
];
/** Of events, and of downloads that are followed at once. */
const LIMIT = 200;
/**
 * Five minutes in milliseconds, used by both the timer and the check in liveReport.
 */
const DURATION = 300_000;

type StopReason =
  "USER_STOP" | "TIME_LIMIT" | "VIEW_CHANGED" | "VIEW_CLOSED" | "DISPOSED" | "ATTACH_FAILED" | "OBSERVER_ERROR";

interface Endpoint {
  host: string;
  pathSha256: string;
}

/**
 * The end of a download carries no endpoint; downloadId ties it to its beginning.
 */
type Happening =
  | (Endpoint & {
      kind: "request-completed" | "request-error";
      method: "GET" | "HEAD";
      requestId: number;
      /**
       * Null when there was no status or it lies outside 100 to 599.
       */
      status: number | null;
      /** One of `ERRORS`, or "OTHER". */
      error: string | null;
    })
  | (Endpoint & { kind: "download-begin"; downloadId: number })
  | { kind: "download-done"; downloadId: number; state: "completed" | "cancelled" | "interrupted" };

export type DiagnosticEvent = Happening & { elapsedMs: number };

interface DownloadDiagnosticReport {
  schema: typeof SCHEMA;
  captureId: string;
  running: boolean;
  events: DiagnosticEvent[];
  /** Events and downloads beyond the limit. */
  droppedEvents: number;
  /** Of other sites, or neither GET nor HEAD. */
  unsupportedEvents: number;
  observerErrors: number;
  /** Those that were still followed at the end. */
  unfinishedDownloads: number;
  /**
   * Stays 0 in the stored report until stop writes the final value; snapshot works out the current
   * one while the recording runs.
   */
  elapsedMs: number;
  stopReason: StopReason | null;
}

/**
 * A union of two shapes: the short one with a status key from before any recording, and the full
 * report.
 */
export type DownloadDiagnosticSnapshot = ReturnType<ReturnType<typeof createBrowserDownloadDiagnostics>["snapshot"]>;

/** Its address can change while it is watched. */
interface WatchedTab {
  /**
   * Compared by identity to tell this tab's downloads from those of others.
   */
  readonly view: TabView;
  readonly shownUrl: string;
}

const SCHEMA = "plivora.browser-download-diagnostic.v1";

/**
 * Records for some minutes what becomes of a tab's requests and downloads, for when a model doesn't arrive. It changes
 * nothing, and keeps only numbers, hashes and words of its own lists: no address, header or content. There is one
 * recording in its life, which nothing replaces.
 */
export function createBrowserDownloadDiagnostics(
  tabBrowser: Pick<TabBrowser, "onDownload">,
  /** Of a stand-in for the site on this computer. */
  { loopbackOrigin }: { loopbackOrigin?: string } = {},
) {
  let report: DownloadDiagnosticReport | null = null;
  let startedAt = 0;
  let lastDownloadId = 0;
  // Ids of downloads whose beginning was seen and whose end is awaited; never more than LIMIT.
  const followedDownloads = new Set<number>();
  // Undoes what start attached. Each entry is added right after its listener or timer, so a
  // failure halfway still releases the earlier ones.
  const releases: (() => void)[] = [];
  return { start, stop, snapshot };

  /** Answers whether a recording has begun. */
  function start(tab: WatchedTab): boolean {
    // A refused tab leaves report null, so a later start can still succeed.
    if (report || !endpointOf(tab.shownUrl)) return false;
    report = {
      schema: SCHEMA,
      captureId: randomUUID(),
      running: true,
      events: [],
      droppedEvents: 0,
      unsupportedEvents: 0,
      observerErrors: 0,
      unfinishedDownloads: 0,
      elapsedMs: 0,
      stopReason: null,
    };
    const started = report;
    startedAt = performance.now();
    // A listener that can't be attached ends the recording through stop, which sets running to
    // false on this same object; that is what start then answers.
    attempt(started, "ATTACH_FAILED", () => {
      releases.push(tab.view.onRequestEnd((request) => record((live) => noteRequest(live, request))));
      releases.push(tabBrowser.onDownload((download) => record((live) => noteDownload(live, tab, download))));
      // Without unref the pending timer would keep a Node process alive for up to five minutes.
      const timer = setTimeout(() => stop("TIME_LIMIT"), DURATION).unref();
      releases.push(() => clearTimeout(timer));
    });
    return started.running;
  }

  function stop(reason: StopReason = "USER_STOP"): void {
    // Makes repeated calls harmless: the first reason and time stand.
    if (!report?.running) return;
    const stopped = report;
    // The number of followed downloads has to be read before the set is cleared below.
    Object.assign(stopped, {
      running: false,
      stopReason: reason,
      elapsedMs: elapsedMs(),
      unfinishedDownloads: followedDownloads.size,
    });
    followedDownloads.clear();
    // The list is emptied first, and each release has its own attempt, so one that throws doesn't
    // keep the rest attached. Such a fault raises observerErrors but can't change the stop reason,
    // as running is already false.
    for (const release of releases.splice(0)) attempt(stopped, "OBSERVER_ERROR", release);
  }

  function snapshot() {
    // Comes before report is read, because it may end a recording whose time is up.
    const live = liveReport();
    if (!report) return { schema: SCHEMA, status: "NOT_STARTED", zipDataPresence: "UNKNOWN" } as const;
    // The events are copied one by one, so a caller can't alter the recording through them. After
    // a stop pendingDownloads is 0 and unfinishedDownloads holds what was left.
    return {
      ...report,
      elapsedMs: live ? elapsedMs() : report.elapsedMs,
      events: report.events.map((event) => ({ ...event })),
      pendingDownloads: followedDownloads.size,
      zipDataPresence: "UNKNOWN",
      coverage: "BOUNDED_METADATA_ONLY_NOT_COMPLETE_NETWORK_PROOF",
      unsupportedCoverage: "OTHER_HOSTS_METHODS_AND_RESPONSE_CONTENT_NOT_OBSERVED",
    } as const;
  }

  /** The timer alone can't be trusted: a computer that sleeps holds it up. */
  function liveReport(): DownloadDiagnosticReport | null {
    if (report?.running && elapsedMs() >= DURATION) stop("TIME_LIMIT");
    return report?.running ? report : null;
  }

  function record(note: (live: DownloadDiagnosticReport) => void): void {
    // News that comes after the end finds no live report and is dropped without being counted.
    const live = liveReport();
    if (live) attempt(live, "OBSERVER_ERROR", () => note(live));
  }

  /** The user's download must never fail because somebody watches it. */
  function attempt(counted: DownloadDiagnosticReport, reason: StopReason, act: () => void): void {
    try {
      act();
    } catch {
      counted.observerErrors++;
      stop(reason);
    }
  }

  function noteRequest(live: DownloadDiagnosticReport, { id, method, url, status, error }: TabRequest): void {
    const endpoint = endpointOf(url);
    // The method check also narrows the type to the two that an event may hold.
    if (!endpoint || (method !== "GET" && method !== "HEAD")) {
      live.unsupportedEvents++;
      return;
    }
    append(live, {
      kind: error ? "request-error" : "request-completed",
      ...endpoint,
      method,
      requestId: id,
      status: status && status >= 100 && status <= 599 ? status : null,
      error: !error || ERRORS.includes(error) ? error : "OTHER",
    });
  }

  function noteDownload(live: DownloadDiagnosticReport, { view, shownUrl }: WatchedTab, download: Download): void {
    // The listener hears the downloads of every tab of this browser; the others aren't even
    // counted.
    if (download.tab !== view) return;
    // A blob address has no host or path of its own to record, so the page's address at this
    // moment stands in. A blob from /thing:1 is stored with that page's host and the hash of
    // "/thing:1".
    const endpoint = endpointOf(download.url.startsWith("blob:") ? shownUrl : download.url);
    if (!endpoint) {
      live.unsupportedEvents++;
      return;
    }
    const downloadId = ++lastDownloadId;
    append(live, { kind: "download-begin", downloadId, ...endpoint });
    // The beginning may already be recorded or dropped by now. With both limits reached, one
    // download therefore adds 2 to droppedEvents.
    if (followedDownloads.size >= LIMIT) {
      live.droppedEvents++;
      return;
    }
    // The id goes in before the callback is registered, so an end always finds it there to delete.
    followedDownloads.add(downloadId);
    download.onEnd((state) =>
      record((stillLive) => {
        followedDownloads.delete(downloadId);
        append(stillLive, { kind: "download-done", downloadId, state });
      }),
    );
  }

  function append(live: DownloadDiagnosticReport, happening: Happening): void {
    // The earliest events are kept and later ones only counted, so a full list never changes
    // again.
    if (live.events.length < LIMIT) live.events.push({ elapsedMs: elapsedMs(), ...happening });
    else live.droppedEvents++;
  }

  function elapsedMs(): number {
    // performance.now doesn't jump when the system clock is set, unlike Date.now.
    return Math.trunc(performance.now() - startedAt);
  }

  /** What is kept of an address; null for those of other sites. */
  function endpointOf(address: string): Endpoint | null {
    if (address.length > LONGEST_URL || !(isOnHost(address, HOSTS) || isLoopback(address))) return null;
    // The pathname leaves out query and fragment: for "/secret-name.stl?key=secret" only
    // "/secret-name.stl" is hashed.
    const { hostname, pathname } = new URL(address);
    return { host: hostname, pathSha256: createHash("sha256").update(pathname).digest("hex") };
  }

  function isLoopback(address: string): boolean {
    if (!loopbackOrigin || !URL.canParse(address)) return false;
    const { origin, protocol, hostname, username, password } = new URL(address);
    // The origin includes the port, so 4001 doesn't pass for 4000. It leaves out any login, which
    // is why user name and password are checked apart.
    return origin === loopbackOrigin && protocol === "http:" && hostname === "127.0.0.1" && !username && !password;
  }
}
