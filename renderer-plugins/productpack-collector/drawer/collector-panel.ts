import { type CollectionResult, writeSnapshot } from "../collection/collection-flow.ts";
import type { MediaStatus } from "../collection/collection-outcome.ts";
import { preflightSnapshot } from "../collection/product-preflight.ts";
import { fetchUrlSnapshot } from "../collection/url-snapshot.ts";
import type { CollectorApi } from "../collector-api.ts";
import type { PageSnapshot } from "../page-snapshot.ts";
import { getActiveBrowserSnapshot } from "../tab-pages/tab-page-snapshot.ts";
import { type CollectorDrawer, createCollectorDrawer } from "./collector-drawer.ts";
import { createPreflightSummary } from "./preflight-summary.ts";
import { sameProductUrl } from "./same-product.ts";

/** How the user hears of a written product, by what became of its media. */
const OUTCOMES: Record<MediaStatus, { status: string; notice: string; type: "success" | "warning" }> = {
  failed: { status: "createdWithoutMedia", notice: "mediaFailedNotify", type: "warning" },
  partial: { status: "createdPartialMedia", notice: "mediaPartialNotify", type: "warning" },
  completed: { status: "created", notice: "collectedNotify", type: "success" },
  "not-requested": { status: "created", notice: "collectedNotify", type: "success" },
};

/** The drawer in which the user looks at what a page would give, and collects it. */
export class CollectorPanel {
  readonly #api: CollectorApi;
  readonly #unsubLang: () => void;
  #drawer: CollectorDrawer | null = null;
  /** What the drawer shows, and what a click on its button writes. */
  #lastSnapshot: PageSnapshot | null = null;
  #preflightCount = 0;
  /** The number of the preflight that is shown: one that was begun earlier, but comes later, isn't. */
  #shownPreflight = 0;
  #firstPreflight: Promise<PageSnapshot> | null = null;
  /** The products that are being written, by their addresses. */
  readonly #writes = new Map<string, Promise<CollectionResult>>();

  constructor(api: CollectorApi) {
    this.#api = api;
    this.#unsubLang = api.i18n.onLangChanged(() => this.#drawer?.applyStaticText());
  }

  async open({ skipPreflight = false } = {}): Promise<void> {
    this.#drawer ??= createCollectorDrawer(this.#api.i18n.t, {
      preflightPage: () => void this.#attempt(() => this.runPreflight()),
      preflightUrl: () => void this.#attempt(() => this.runUrlPreflight()),
      collect: () => void this.collect(),
    });
    this.#drawer.open();
    if (!skipPreflight) await this.#attempt(() => this.runPreflight());
  }

  destroy(): void {
    this.#unsubLang();
    this.#drawer?.close();
    this.#drawer?.root.remove();
    this.#drawer = null;
  }

  /** Shows what the page in the embedded browser would give, and answers what was read there. */
  async runPreflight(): Promise<PageSnapshot> {
    this.#setStatus(this.#text("panel.readingPage"));
    return this.#preflight(this.#readTabPage());
  }

  /** The same for the address in the drawer. */
  async runUrlPreflight(): Promise<PageSnapshot | undefined> {
    const url = this.#drawer?.url.value.trim();
    if (url) return this.#preflight(this.#readUrl(url));
    this.#api.ui.notify(this.#text("panel.urlRequired"), "warning");
  }

  /** Makes a product of what the drawer shows. What goes wrong is told there. */
  collect(): Promise<CollectionResult | undefined> {
    return this.#attempt(async () => this.#write(this.#lastSnapshot ?? (await this.#readFirstPage())));
  }

  /** Makes a product of an address, whatever else the drawer shows meanwhile. What goes wrong also reaches the caller. */
  async collectUrl(url: string, { title = "" } = {}): Promise<CollectionResult> {
    await this.open({ skipPreflight: true });
    this.#setStatus(this.#text("quick.preparing", title || url));
    try {
      return await this.#write(await this.#preflight(this.#readUrl(url)));
    } catch (error) {
      this.#renderError(error);
      throw error;
    }
  }

  /** What is being written already isn't written twice, however often it is asked for. */
  #write(snapshot: PageSnapshot): Promise<CollectionResult> {
    const { url = "" } = snapshot;
    this.#setStatus(this.#text("panel.writing"));
    const running = this.#writes.get(url) ?? this.#writeNew(snapshot).finally(() => this.#writes.delete(url));
    this.#writes.set(url, running);
    return running;
  }

  async #writeNew(snapshot: PageSnapshot): Promise<CollectionResult> {
    try {
      const result = await writeSnapshot(this.#api, snapshot);
      const { status, notice, type } = OUTCOMES[result.writeResult.media.status];
      this.#setStatus(this.#text(`panel.${status}`, result.assetId));
      this.#api.ui.notify(this.#text(`panel.${notice}`), type);
      return result;
    } catch (error) {
      this.#api.ui.notify((error as Error).message || this.#text("panel.collectFailed"), "error");
      throw error;
    }
  }

  #readTabPage(): Promise<PageSnapshot> {
    return getActiveBrowserSnapshot(this.#text("errors.noBrowser"));
  }

  /** A page that is open already is read there, with all that the shop shows to this user. */
  async #readUrl(url: string): Promise<PageSnapshot> {
    if (this.#drawer) this.#drawer.url.value = url;
    const open = await this.#readTabPage().catch(() => null);
    const isOpen = open !== null && sameProductUrl(open.url, url);
    this.#setStatus(this.#text(isOpen ? "panel.readingPage" : "panel.readingUrl"));
    return isOpen ? open : fetchUrlSnapshot(this.#api, url);
  }

  /** A double click reads the page once. */
  #readFirstPage(): Promise<PageSnapshot> {
    this.#firstPreflight ??= this.runPreflight().finally(() => {
      this.#firstPreflight = null;
    });
    return this.#firstPreflight;
  }

  async #preflight(reading: Promise<PageSnapshot>): Promise<PageSnapshot> {
    const number = ++this.#preflightCount;
    const snapshot = await reading;
    if (number > this.#shownPreflight) {
      this.#shownPreflight = number;
      this.#renderPreflight(snapshot);
    }
    return snapshot;
  }

  #renderPreflight(snapshot: PageSnapshot): void {
    const preflight = preflightSnapshot(snapshot);
    const { siteName, pageType, confidence } = preflight.site;
    this.#lastSnapshot = snapshot;
    this.#setStatus(this.#text("panel.preflightSummary", siteName, pageType, Math.round(confidence * 100)));
    this.#drawer?.showSummary(createPreflightSummary(this.#api.i18n.t, preflight));
  }

  /** Nobody waits for the outcome of a click, so the drawer tells what goes wrong. */
  async #attempt<Result>(work: () => Promise<Result>): Promise<Result | undefined> {
    try {
      return await work();
    } catch (error) {
      this.#renderError(error);
      return undefined;
    }
  }

  #renderError(error: unknown): void {
    this.#setStatus((error as Error).message || String(error), true);
  }

  #setStatus(text: string, isError = false): void {
    this.#drawer?.setStatus(text, isError);
  }

  #text(name: string, ...values: unknown[]): string {
    return this.#api.i18n.t(`productpackCollector.${name}`, ...values);
  }
}
