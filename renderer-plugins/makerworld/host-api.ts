/** A file as an asset lists it. */
export interface AssetFile {
  name?: string;
  localName?: string;
  downloaded?: boolean;
  /** Whoever fetched the file knows it again by this. */
  mediaId?: string;
}

/** What this plug-in reads of an asset. */
export interface Asset {
  id: string;
  name: string;
  source?: string | null;
  sourceUrl?: string | null;
  /** The number of the design on its site. */
  modelId?: string | null;
  files?: readonly AssetFile[];
}

export interface RemoteFile {
  id: string;
  url: string;
  filename: string;
  source: string;
  kind: string;
}

export interface RemoteAsset {
  name: string;
  source: string;
  sourceUrl: string;
  modelId: string;
  coverUrl: string | null;
  imageUrls: readonly string[];
  tags: readonly string[];
  files: readonly RemoteFile[];
}

export interface RemoteAnswer {
  success?: boolean;
  duplicate?: boolean;
  existingId?: string;
  model?: Asset;
  files?: readonly AssetFile[];
  reusedFiles?: readonly AssetFile[];
  errors?: readonly unknown[];
  receipt?: unknown;
}

export interface OutsideRequest {
  method?: string;
  headers?: Readonly<Record<string, string>>;
  body?: string;
}

/** It is there whatever the status: only a request that got no answer fails. */
export interface OutsideAnswer {
  status: number;
  /** By their names in lower case. */
  headers: Readonly<Record<string, string>>;
  text(): Promise<string>;
  arrayBuffer(): Promise<ArrayBuffer | Uint8Array<ArrayBuffer>>;
  json(): Promise<unknown>;
}

export interface Store {
  /** Undefined when there is none, or when it can't be read. */
  get(key: string): Promise<unknown>;
  set(key: string, value: unknown): Promise<unknown>;
  delete(key: string): Promise<unknown>;
}

export interface Command {
  id: string;
  label: string;
  description?: string;
  handler: () => unknown;
}

export interface DetailAction {
  label: string;
  icon: string;
  tooltip: string;
  isVisible(asset: Asset | null): boolean;
  onClick(asset: Asset | null, button: HTMLButtonElement): unknown;
}

export interface AgentTool {
  name: string;
  handler: (args: unknown) => unknown;
  [member: string]: unknown;
}

/** What this plug-in uses of the program. */
export interface HostApi {
  models: {
    search(options: { source?: string; limit: number }): Promise<{ models: Asset[] }>;
    get(id: string): Promise<Asset>;
    importRemote(asset: RemoteAsset): Promise<RemoteAnswer>;
    downloadRemoteFiles(assetId: string, files: readonly RemoteFile[]): Promise<RemoteAnswer>;
  };
  storage: Store & { getAll(): Promise<unknown>; secure: Store };
  network: {
    fetch(url: string, request?: OutsideRequest): Promise<OutsideAnswer>;
    getProxy(): Promise<{ proxy?: string }>;
    setProxy(proxy: string): Promise<unknown>;
  };
  ui: {
    addCommand(command: Command): Command | undefined;
    addDetailAction(action: DetailAction): DetailAction | undefined;
    notify(message: string, type?: "info" | "success" | "warning" | "error"): void;
  };
  agent: {
    registerTool?(tool: AgentTool): Promise<unknown>;
    unregisterTool(name: string): Promise<unknown>;
  };
  i18n: { t: Translate; onLangChanged(listener: () => void): () => void };
}

export type Translate = (key: string, ...values: unknown[]) => string;
