import type { FrameHandle, HeaderMap } from "../platform.ts";
import { type BrowserPage, SYNC_PATH } from "./browser-page.ts";
import { type DevToolsSession, tell } from "./devtools.ts";
import type { PageChannels } from "./page-channels.ts";
import type { SessionRules } from "./web-session.ts";

interface InterceptionOptions {
  session: DevToolsSession;
  page: BrowserPage;
  /** Only requests to this origin are looked at. */
  origin: string;
  rules: SessionRules;
  channels: PageChannels;
}

type Header = { name: string; value: string };

/**
 * Answers whose headers mean something to the browser. The others aren't stopped a second time, which would also bring
 * the whole body of their request here once more. Workers count as the last one.
 */
const OBEYED_TYPES = ["Document", "Script", "Stylesheet", "Other"] as const;
const LONGEST_SENDER_WAIT_MS = 10_000;

/** Lets the rules change the headers of a page's requests and of their answers. */
export async function interceptRequests({ session, page, origin, rules, channels }: InterceptionOptions) {
  const senderOf = followSenders(session, page);
  session.on("Fetch.requestPaused", (paused) => {
    const { requestId, responseErrorReason, responseStatusCode } = paused;
    const goOn = () => tell(session, "Fetch.continueRequest", { requestId });
    if (responseErrorReason) goOn();
    else (responseStatusCode ? passAnswer(paused, responseStatusCode) : passRequest(paused)).catch(goOn);
  });
  await session.send("Network.enable", { maxTotalBufferSize: 0 });
  const urlPattern = `${origin}/*`;
  const answers = OBEYED_TYPES.map((resourceType) => ({ urlPattern, resourceType, requestStage: "Response" as const }));
  await session.send("Fetch.enable", { patterns: [{ urlPattern, requestStage: "Request" }, ...answers] });

  async function passRequest(paused: PausedRequest): Promise<unknown> {
    const { requestId, request } = paused;
    const frame = await senderOf(paused);
    if (request.url === origin + SYNC_PATH) return answerSync(requestId, frame, request.postData);
    const added = rules.headersToSet({ url: request.url, page, frame });
    const headers = added && [...withoutNames(toList(request.headers), Object.keys(added)), ...toList(added)];
    return session.send("Fetch.continueRequest", headers ? { requestId, headers } : { requestId });
  }

  async function passAnswer(paused: PausedRequest, responseCode: number): Promise<unknown> {
    const { requestId, request, responseHeaders = [] } = paused;
    const frame = await senderOf(paused);
    const changed = rules.replacedHeaders({ url: request.url, page, frame, headers: toMap(responseHeaders) });
    if (!changed) return session.send("Fetch.continueRequest", { requestId });
    const answer = { requestId, responseCode, responseHeaders: fromMap(changed) };
    if (!obeysItsOwnPolicy(paused, frame)) return session.send("Fetch.continueResponse", answer);

    // The browser has read the policy of these already. Only an answer of our own brings another one.
    const { body, base64Encoded } = await session.send("Fetch.getResponseBody", { requestId });
    return session.send("Fetch.fulfillRequest", {
      ...answer,
      responseHeaders: withoutNames(answer.responseHeaders, ["content-encoding", "content-length"]),
      body: base64Encoded ? body : toBase64(body),
    });
  }

  /** The page stands still until it has the answer. */
  async function answerSync(requestId: string, frame: FrameHandle | null, message = ""): Promise<void> {
    const answer = await Promise.resolve()
      .then(() => channels.call({ page, frame }, JSON.parse(message)))
      .catch(() => null);
    const body = toBase64(JSON.stringify(answer ?? null));
    await session.send("Fetch.fulfillRequest", { requestId, responseCode: 200, body });
  }
}

interface PausedRequest {
  requestId: string;
  frameId: string;
  /** Missing for downloads and for what a worker asks for. */
  networkId?: string;
  request: { url: string; headers: Record<string, string>; postData?: string };
  resourceType: string;
  responseStatusCode?: number;
  responseHeaders?: Header[];
}

/**
 * Who sends a request. A paused one names the main frame also for empty child frames and for workers; only the notice
 * that the page itself gives of it tells the document, and either of the two can come first.
 */
function followSenders(session: DevToolsSession, page: BrowserPage) {
  const senders = new Map<string, FrameHandle | null>();
  const waiting = new Map<string, (sender: FrameHandle | null) => void>();

  session.on("Network.requestWillBeSent", ({ requestId, frameId, loaderId, type }) => {
    if (senders.has(requestId)) return; // redirected: the sender stays
    const isNavigation = type === "Document" && frameId === page.frameId; // wanted by the document that is still there
    const sender = isNavigation ? page.mainFrame : page.frameOfDocument(loaderId);
    senders.set(requestId, sender);
    waiting.get(requestId)?.(sender);
  });
  session.on("Network.loadingFinished", ({ requestId }) => senders.delete(requestId));
  session.on("Network.loadingFailed", ({ requestId }) => senders.delete(requestId));

  return async ({ networkId, resourceType, frameId }: PausedRequest): Promise<FrameHandle | null> => {
    if (!networkId) {
      const isDownload = resourceType === "Document" && frameId === page.frameId;
      return isDownload ? page.mainFrame : null;
    }
    const known = senders.get(networkId);
    return known === undefined ? waitForSender(networkId) : known;
  };

  function waitForSender(networkId: string): Promise<FrameHandle | null> {
    return new Promise<FrameHandle | null>((resolve) => {
      const timer = setTimeout(resolve, LONGEST_SENDER_WAIT_MS, null);
      waiting.set(networkId, (sender) => {
        clearTimeout(timer);
        resolve(sender);
      });
    }).finally(() => waiting.delete(networkId));
  }
}

/** Documents that can run scripts, and the scripts of workers. Those of documents run under the document's policy. */
function obeysItsOwnPolicy(paused: PausedRequest, frame: FrameHandle | null): boolean {
  const { networkId, resourceType, responseStatusCode = 0, responseHeaders = [] } = paused;
  const isRedirect = responseStatusCode >= 300 && responseStatusCode < 400;
  const type = responseHeaders.find(({ name }) => name.toLowerCase() === "content-type")?.value ?? "text/html";
  if (isRedirect || !networkId) return false;
  return resourceType === "Document" ? /html|xml/i.test(type) : !frame && /javascript/i.test(type);
}

function withoutNames(headers: Header[], names: readonly string[]): Header[] {
  const unwanted = new Set(names.map((name) => name.toLowerCase()));
  return headers.filter(({ name }) => !unwanted.has(name.toLowerCase()));
}

function toList(headers: Record<string, string>): Header[] {
  return Object.entries(headers).map(([name, value]) => ({ name, value }));
}

function toMap(headers: readonly Header[]): HeaderMap {
  const map: HeaderMap = {};
  for (const { name, value } of headers) map[name] = [...(map[name] ?? []), value];
  return map;
}

function fromMap(headers: HeaderMap): Header[] {
  return Object.entries(headers).flatMap(([name, values]) => values.map((value) => ({ name, value })));
}

const toBase64 = (text: string) => Buffer.from(text).toString("base64");
