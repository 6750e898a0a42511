import { apiClient } from "../../shell/api.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { isProductPackFile } from "../chosen-files.ts";
import { type LocalImportOptions, prepareLocalImport, requestProductPackTicket } from "../desktop-tickets.ts";
import { dialogState } from "../dialog/dialog-state.ts";
import { cancelTickets, type Ticket } from "../dialog/held-tickets.ts";
import { encodeFiles } from "../file-contents.ts";
import type { FolderSource } from "../folder-sources.ts";
import { failedSourcePreflight, type ImportPreflight, type PlanTarget } from "./import-plan-view.ts";

/** What an import of one source would do. Nothing is written to find that out. */
export interface SourcePreview {
  preflight: ImportPreflight;
  /** Why the source can't be imported. */
  failure?: string;
  target?: PlanTarget | null;
  grouping?: { executableUnits?: number };
  units?: PreviewedUnit[];
  warnings?: string[];
  /** The files that were looked at, and the desktop's ticket to import them. */
  files?: readonly File[];
  ticketId?: string;
}

export interface PreviewedUnit {
  name: string;
  /** Of its first file. */
  path?: string;
  size?: number;
  fileCount?: number;
  decision?: string;
  decisionKey?: string;
  /** Why it is a question, also once that has been answered. */
  originalReason?: string | null;
  existingId?: string | null;
  existingName?: string | null;
  packageAnalysis?: PackageAnalysis | null;
}

export interface PackageAnalysis {
  status: string;
  kind: string;
  reason?: string | null;
  missingDependencies?: string[];
  unsafeReferences?: string[];
  damaged?: boolean;
  opaque?: boolean;
  modelParts?: number;
  objects?: number;
  buildItems?: number;
  entryCount?: number;
  modelFileCount?: number;
}

interface PreviewAnswer {
  preflight?: ImportPreflight;
  targetCollection?: PlanTarget | null;
  grouping?: { executableUnits?: number };
  files?: PreviewedUnit[];
}

interface ProductPackPreviewAnswer {
  ticketId?: string;
  preflight?: unknown;
  package?: unknown;
  compatibility?: unknown;
}

/**
 * Looks at one source after another. Null once the plan isn't wanted any more: what the desktop has prepared is then
 * called off, as after a failure.
 */
export async function previewInTurn(
  steps: readonly (() => Promise<SourcePreview>)[],
  isWanted: () => boolean,
): Promise<SourcePreview[] | null> {
  const previews: SourcePreview[] = [];
  let isComplete = false;
  try {
    for (const preview of steps) {
      previews.push(await preview());
      if (!isWanted()) return null;
    }
    isComplete = true;
    return previews;
  } finally {
    if (!isComplete) cancelTickets(ticketsOf(previews));
  }
}

export function ticketsOf(previews: readonly SourcePreview[]): Ticket[] {
  return previews.flatMap(({ files = [], ticketId: id }) => (id ? [{ id, files }] : []));
}

/** Says why there is no plan: in a notice, and on the line that told of the preview. */
export function reportFailedPreview(error: unknown, showLine: (text: string) => void): void {
  const message = translate("importPreflight.loadFailed", failureReason(error));
  showLine(message);
  showToast(message, "error");
}

// ---------- folders: what can't be looked at blocks the plan, but never breaks it ----------

export async function previewFolder(
  { path, kind }: FolderSource,
  options: Record<string, unknown> = {},
): Promise<SourcePreview> {
  if (kind === "invalid") return failedSource(path, translate("importDetection.invalidFolders", 1));
  const collectionId = dialogState.target?.id ?? null;
  try {
    const answer =
      kind === "eagle-library"
        ? await apiClient.post<PreviewAnswer>("/api/eagle-import/preflight", { libraryPath: path, collectionId })
        : await apiClient.post<PreviewAnswer>("/api/scan-preview", {
            folderPath: path,
            mode: "full",
            storageMode: "copy",
            ...options,
            collectionId,
          });
    if (!answer.preflight) return failedSource(path);
    const { preflight, targetCollection: target, files: units, grouping } = answer;
    return { preflight, target, units, grouping };
  } catch (error) {
    return failedSource(path, failureReason(error));
  }
}

export function failedSource(name: string, reason?: string): SourcePreview {
  return { preflight: failedSourcePreflight(name), failure: reason && `${name}: ${reason}` };
}

// ---------- files: a failure is thrown ----------

export async function previewFiles(
  files: readonly File[],
  options: LocalImportOptions & { mode: "attach" | "separate" },
): Promise<SourcePreview> {
  const ticket = await prepareLocalImport(files, options);
  if (ticket) return { preflight: ticket.preflight as ImportPreflight, files, ticketId: ticket.ticketId };
  const answer = await apiClient.post<{ preflight: ImportPreflight }>("/api/assets/import-preflight", {
    source: "local",
    ...options,
    files: await encodeFiles(files),
  });
  return { preflight: answer.preflight, files };
}

export async function previewProductPack(file: File): Promise<SourcePreview> {
  const collectionId = dialogState.target?.id ?? null;
  const answer: ProductPackPreviewAnswer =
    (await requestProductPackTicket(file, { collectionId })) ??
    (await apiClient.post("/api/product-pack/preflight", { ...(await encodeFiles([file]))[0], collectionId }));
  return {
    preflight: answer.preflight as ImportPreflight,
    files: [file],
    ticketId: answer.ticketId,
    warnings: compatibilityWarnings(answer),
  };
}

export function previewSingleFile(file: File): Promise<SourcePreview> {
  if (isProductPackFile(file)) return previewProductPack(file);
  return previewFiles([file], { mode: "separate", collectionId: dialogState.target?.id ?? null });
}

/** A desktop ticket carries the verdict itself, the server's answer inside the package's record. */
function compatibilityWarnings({ package: pack, compatibility }: ProductPackPreviewAnswer): string[] {
  const verdicts = [compatibility, (pack as { compatibility?: unknown } | null | undefined)?.compatibility];
  return verdicts.flatMap((verdict) => (verdict as { warnings?: unknown[] } | null)?.warnings ?? []).map(String);
}
