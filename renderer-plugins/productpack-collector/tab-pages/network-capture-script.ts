import type { NetworkCapture } from "../page-snapshot.ts";
import { scriptOf } from "./tab-page.ts";

/** Keeps what the shop's own scripts fetch about products, in a global of the shop's page. */
export const NETWORK_CAPTURE_SCRIPT = scriptOf(captureNetwork);

interface CaptureState {
  entries: NetworkCapture[];
  version: string;
  installed: boolean;
  maxEntries: number;
  maxBodyLength: number;
  installedAt: string;
  fetchHooked?: boolean;
  xhrHooked?: boolean;
}

type Answer = Required<Pick<NetworkCapture, "source" | "url" | "method" | "status" | "contentType">>;

/** Runs in a shop's page, where only its text arrives. Whatever fails in here must fail unnoticed by the shop. */
function captureNetwork(): { ok: true; installed: boolean; count: number } {
  const VERSION = "0.1.0";
  const PRODUCT_WORDS = /product|goods|item|sku|pdp|detail|graphql|mtop|offer|listing|price|variant|image/i;
  const page = window as unknown as { __PLIVORA_PRODUCTPACK_NETWORK_CAPTURE__?: CaptureState };

  const present = page.__PLIVORA_PRODUCTPACK_NETWORK_CAPTURE__;
  if (present?.version === VERSION && present.installed) {
    return { ok: true, installed: false, count: present.entries.length };
  }
  const state: CaptureState = Object.assign(present ?? { entries: [] }, {
    version: VERSION,
    installed: true,
    maxEntries: 80,
    maxBodyLength: 120_000,
    installedAt: present?.installedAt ?? new Date().toISOString(),
  });
  page.__PLIVORA_PRODUCTPACK_NETWORK_CAPTURE__ = state;
  if (!state.fetchHooked && typeof window.fetch === "function") hookFetch();
  if (!state.xhrHooked && typeof window.XMLHttpRequest === "function") hookXhr();
  return { ok: true, installed: true, count: state.entries.length };

  function hookFetch(): void {
    const shopFetch = window.fetch;
    window.fetch = async function plivoraFetchCapture(this: unknown, ...args: Parameters<typeof fetch>) {
      const response = await shopFetch.apply(this as Window, args);
      keepAnswer(response, args).catch(() => {});
      return response;
    };
    state.fetchHooked = true;
  }

  async function keepAnswer(response: Response, [input, options]: Parameters<typeof fetch>): Promise<void> {
    const request = typeof input === "string" ? { url: input } : (input as Partial<Request> | undefined);
    const copy = response.clone();
    const answer: Answer = {
      source: "fetch",
      url: request?.url ?? "",
      method: options?.method ?? request?.method ?? "GET",
      status: copy.status,
      contentType: copy.headers.get("content-type") ?? "",
    };
    keep(answer, await readBeginning(copy));
  }

  /** An answer may be a film or never end, so no more of it is read than can be kept. */
  async function readBeginning(response: Response): Promise<string> {
    const reader = response.body?.getReader();
    const decoder = new TextDecoder();
    let text = "";
    while (reader && text.length < state.maxBodyLength) {
      const { done, value } = await reader.read();
      if (done) return text + decoder.decode();
      text += decoder.decode(value, { stream: true });
    }
    reader?.cancel().catch(() => {});
    return text;
  }

  function hookXhr(): void {
    type Watched = XMLHttpRequest & { __plivoraProductPack?: { method: string; url: string } };
    const requests = window.XMLHttpRequest.prototype;
    const { open, send } = requests;
    requests.open = function plivoraXhrOpen(this: Watched, ...args: unknown[]) {
      try {
        this.__plivoraProductPack = { method: `${args[0]}`, url: `${args[1]}` };
      } catch {}
      // Exactly as many arguments as were given: a third one, even if undefined, decides whether the page waits.
      return open.apply(this, args as Parameters<typeof open>);
    };
    requests.send = function plivoraXhrSend(this: Watched, ...args) {
      try {
        this.addEventListener("load", () => keepXhr(this, this.__plivoraProductPack), { once: true });
      } catch {}
      return send.apply(this, args);
    };
    state.xhrHooked = true;
  }

  function keepXhr(request: XMLHttpRequest, opened?: { method: string; url: string }): void {
    try {
      if (request.responseType !== "" && request.responseType !== "text") return;
      const answer: Answer = {
        source: "xhr",
        url: opened?.url || request.responseURL || "",
        method: opened?.method || "GET",
        status: request.status,
        contentType: request.getResponseHeader("content-type") ?? "",
      };
      keep(answer, request.responseText);
    } catch {}
  }

  function keep(answer: Answer, text: string): void {
    const clipped = text.slice(0, state.maxBodyLength);
    const body = /json/i.test(answer.contentType) || /^[\s[{]/.test(clipped) ? parse(clipped) : null;
    const textSnippet = body ? "" : clipped.slice(0, 4000);
    const beginning = (textSnippet || clipped).slice(0, 3000);
    if (!PRODUCT_WORDS.test(`${answer.url} ${answer.contentType} ${beginning}`)) return;
    state.entries.push({ ...answer, capturedAt: new Date().toISOString(), body, textSnippet });
    while (state.entries.length > state.maxEntries) state.entries.shift();
  }

  function parse(text: string): unknown {
    try {
      return JSON.parse(text);
    } catch {
      return null;
    }
  }
}
