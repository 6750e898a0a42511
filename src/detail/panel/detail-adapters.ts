import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import type { apiClient } from "../../shell/api.ts";
import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import type { DesktopBridge } from "../../shell/desktop-bridge.ts";
import type { showToast } from "../../shell/toast.ts";

/** What an adapter may use of the page while it draws. */
interface DetailAdapterContext extends Pick<AppContext, "openDetail" | "fetchModels" | "renderLibrary"> {
  api: typeof apiClient;
  showToast: typeof showToast;
  getCurrentAssetId(): string | null;
  /** Null in a browser. */
  desktopBridge: DesktopBridge | null;
}

/** Fills the upper half of the detail panel for the assets that it knows. */
export interface DetailAdapter {
  id: string;
  label: string;
  /** The highest one that can handle an asset draws it. */
  priority?: number;
  canHandle(asset: Asset, files: readonly AssetFileEntry[]): boolean;
  render(container: HTMLElement, asset: Asset, context: DetailAdapterContext): void | Promise<void>;
  /** Only an answer of false keeps the user with the asset. */
  canLeave?(): unknown;
  destroy?(): void;
}

const registry = new Map<string, DetailAdapter>();
let current: DetailAdapter | null = null;

/** An adapter with a known id takes the place of the old one. */
export function registerDetailAdapter(adapter: DetailAdapter): void {
  registry.set(adapter.id, adapter);
}

export function pickDetailAdapter(asset: Asset, files: readonly AssetFileEntry[]): DetailAdapter | null {
  const byPriority = [...registry.values()].sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0));
  return byPriority.find((adapter) => adapter.canHandle(asset, files)) ?? null;
}

/** An adapter that draws once more, for the same asset perhaps, decides itself what it keeps. */
export async function renderDetailAdapter(
  container: HTMLElement,
  asset: Asset,
  context: DetailAdapterContext,
): Promise<void> {
  const next = pickDetailAdapter(asset, asset.files ?? []);
  if (next !== current) destroyDetailAdapter();
  current = next;
  await current?.render(container, asset, context);
}

export function canLeaveDetailAdapter(): boolean {
  try {
    return current?.canLeave?.() !== false;
  } catch {
    return true; // a broken adapter must not lock the user in
  }
}

export function destroyDetailAdapter(): void {
  const left = current;
  current = null;
  try {
    left?.destroy?.();
  } catch (error) {
    console.warn("[preview] clean-up failed", error);
  }
}
