export interface Asset {
  id: string;
  status?: number | null;
  volumeCm3?: number | null;
}

export interface ToolbarButton {
  label: string;
  tooltip: string;
  onClick: () => void;
}

export interface Command {
  id: string;
  label: string;
  handler: () => unknown;
}

/** What this plug-in uses of the program. */
export interface TrackerApi {
  models: {
    search(options: { limit: number }): Promise<{ models: Asset[] }>;
    get(id: string): Promise<Asset>;
    update(id: string, changes: { status: number }): Promise<unknown>;
  };
  events: {
    subscribe(type: string, callback: (event: { payload?: { id?: string } | null }) => void): () => void;
  };
  storage: { get(key: string): Promise<unknown>; set(key: string, value: unknown): Promise<unknown> };
  ui: {
    addToolbarButton(button: ToolbarButton): ToolbarButton | undefined;
    addCommand(command: Command): Command | undefined;
    removeCommand(id: string): void;
    notify(message: string, type?: string): void;
  };
  i18n: { t(key: string, ...values: unknown[]): string; onLangChanged(callback: () => void): () => void };
  /** For what has no operation of its own. */
  _hostRequest(path: string, options: { method: string; body: string }): Promise<unknown>;
}

/** What the page and its plug-ins share. */
export const page = window as unknown as {
  /** What the page shows. */
  __qvAppContext?: { selectedModelId: string | null };
  /** Has the page draw the buttons of plug-ins anew. */
  __qvNotifyUIUpdate?: () => void;
};
