/*
 * Ties the collector to its host: activation builds the panel, watches the embedded browser's
 * pages, adds a button and a command, and registers the agent's tools. With a native workspace,
 * the watch, the button, the command and the current-page tool are left out. Clicks on pictures
 * reported by the watch go to the panel, with notices around each run. A change of language
 * rewrites the button and command and starts the watch anew. Activation has to come before
 * everything else, since the other methods rely on the interface and the panel that it stores.
 */
import type { CollectionResult } from "./collection/collection-flow.ts";
import type { CollectorApi, CollectorTool, Command, ToolbarButton } from "./collector-api.ts";
import { CollectorLogger } from "./collector-log.ts";
import { createCurrentPageTool, createTools } from "./collector-tools.ts";
import { CollectorPanel } from "./drawer/collector-panel.ts";
import { supportedSites } from "./sites/site-registry.ts";
import type { QuickCaptureRequest } from "./tab-pages/quick-capture-script.ts";
import { watchProductPackWebviews } from "./tab-pages/tab-page-watcher.ts";

const COMMAND_ID = "collect-current-page";

/** Makes products of shops' pages: of the page in the embedded browser, or of an address. */
export default class ProductPackCollectorPlugin {
  readonly logger = new CollectorLogger();
  api!: CollectorApi;
  panel!: CollectorPanel;
  /** Then the browser's pages are no part of this document, and only addresses can be collected. */
  nativeWorkspace = false;
  /**
   * Set only where the browser's pages can be reached. The object that the host returned is kept,
   * because a change of language writes the new texts into it.
   */
  toolbarButton?: ToolbarButton;
  command?: Command;
  unsubLang = () => {};
  /**
   * Does nothing until a watch runs, so it can be called at any time, also before the first watch.
   */
  stopNetworkCaptureWatch = () => {};
  /** Addresses that are being collected at a click on their picture. */
  readonly quickCaptureUrls = new Set<string>();
  /**
   * Kept from activation, so that the end removes the same names that were registered.
   */
  #tools: readonly CollectorTool[] = [];

  async activate(api: CollectorApi): Promise<void> {
    const { desktopBridge } = window as { desktopBridge?: { browserWorkspace?: unknown } };
    this.api = api;
    this.panel = new CollectorPanel(api);
    // Must be known before the next two steps, which both depend on it.
    this.nativeWorkspace = Boolean(desktopBridge?.browserWorkspace);
    this.installWebviewIntegration();
    if (!this.nativeWorkspace) this.#addToPage();
    this.unsubLang = api.i18n.onLangChanged(() => this.#translate());
    this.#tools = [...(this.nativeWorkspace ? [] : [createCurrentPageTool(api)]), ...createTools(api)];
    try {
      // One after the other, which keeps the order of the list; the first refusal ends the loop
      // and makes activation fail.
      for (const tool of this.#tools) await api.agent.registerTool(tool);
    } catch (error) {
      this.#leavePage(); // nobody ends a plug-in that has never begun
      throw error;
    }
    this.logger.info("activated", { supportedSites: supportedSites().map(({ id }) => id) });
  }

  /** Has the pages in the embedded browser offer their products, in the language of now. */
  installWebviewIntegration(): void {
    // This also runs at each change of language, so the old watch has to end first, or two would
    // report the same click. The empty function then keeps an ended watch from being stopped a
    // second time.
    this.stopNetworkCaptureWatch();
    this.stopNetworkCaptureWatch = () => {};
    if (this.nativeWorkspace) return;
    this.stopNetworkCaptureWatch = watchProductPackWebviews(document, {
      labels: () => ({
        capture: this.#text("quick.capture"),
        queued: this.#text("quick.queued"),
        ariaLabel: this.#text("quick.ariaLabel"),
      }),
      onQuickCapture: (request) => this.collectQuickProduct(request),
    });
  }

  /** Nothing comes of a request for what is being collected already. */
  async collectQuickProduct(
    request: Pick<QuickCaptureRequest, "url" | "title">,
  ): Promise<CollectionResult | undefined> {
    const { title } = request;
    const url = request.url.trim();
    // Nothing is awaited between this check and the entry below, so of two quick clicks on one
    // address only the first gets through. Addresses are compared as trimmed text: the same
    // product under another query counts as a different one.
    if (!url || this.quickCaptureUrls.has(url)) return undefined;
    const { notify } = this.api.ui;
    this.quickCaptureUrls.add(url);
    notify(this.#text("quick.started", title || url), "info");
    try {
      const result = await this.panel.collectUrl(url, { title });
      notify(this.#text("quick.completed", result.assetId), "success");
      return result;
    } catch (error) {
      notify(this.#text("quick.failed", (error as Error).message), "error");
      // The notice is for the user; the caller still has to learn of the failure, so it is passed
      // on.
      throw error;
    } finally {
      // Runs after success and failure alike. Without it, an address could be collected by a click
      // only once.
      this.quickCaptureUrls.delete(url);
    }
  }

  async deactivate(): Promise<void> {
    const { agent, ui } = this.api;
    this.#leavePage();
    // Each refusal is caught by itself, so the remaining tools still get their turn.
    for (const { name } of this.#tools) await agent.unregisterTool(name).catch(() => {}); // what is left goes with the plug-in
    if (!this.nativeWorkspace) ui.removeCommand(COMMAND_ID);
    this.logger.info("deactivated");
  }

  #addToPage(): void {
    const { ui } = this.api;
    const openPanel = () => void this.panel.open();
    this.toolbarButton = ui.addToolbarButton({
      id: "productpack-collector",
      ...this.#buttonTexts(),
      onClick: openPanel,
    });
    this.command = ui.addCommand({ id: COMMAND_ID, ...this.#commandTexts(), handler: openPanel });
  }

  #leavePage(): void {
    this.stopNetworkCaptureWatch();
    this.unsubLang();
    this.panel.destroy();
  }

  #translate(): void {
    // Absent in a native workspace, where there is nothing to translate.
    if (this.toolbarButton) Object.assign(this.toolbarButton, this.#buttonTexts());
    if (this.command) Object.assign(this.command, this.#commandTexts());
    this.installWebviewIntegration();
  }

  #buttonTexts() {
    return { label: this.#text("toolbar.label"), tooltip: this.#text("toolbar.tooltip") };
  }

  #commandTexts() {
    return { label: this.#text("command.label"), description: this.#text("command.description") };
  }

  #text(name: string, ...values: unknown[]): string {
    return this.api.i18n.t(`productpackCollector.${name}`, ...values);
  }
}
