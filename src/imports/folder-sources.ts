/*
 * Asks the server what each chosen folder path is, and turns the answer into counts, one overall
 * kind and a sentence for the user. The paths given, not the answer, determine the list: each path
 * gets exactly one source, so the counts add up to the number of paths. The overall kind then
 * picks the wording.
 */
import { apiClient } from "../shell/api.ts";
import { failureReason } from "../shell/failure-reason.ts";
import { translate } from "../shell/i18n.ts";

export interface FolderSource {
  path: string;
  kind: "folder" | "eagle-library" | "invalid";
  /** Why it is invalid. */
  code?: string;
}

/** What stands behind the folder paths that the user has given. */
export interface FolderSourceSummary {
  kind: "empty" | "folder" | "eagle-library" | "mixed" | "invalid";
  folders: number;
  eagleLibraries: number;
  invalid: number;
  /** One for each path, in their order. */
  sources: FolderSource[];
}

/**
 * Everything is optional because the answer is taken as unchecked; summarizeFolderSources fills
 * the gaps.
 */
interface ClassifyAnswer {
  sources?: { index?: number; kind?: string; code?: unknown }[];
}

export async function classifyFolders(paths: readonly string[]): Promise<FolderSourceSummary> {
  const answer = await apiClient.post<ClassifyAnswer>("/api/import/classify-folders", { folderPaths: paths });
  return summarizeFolderSources(answer, paths);
}

function summarizeFolderSources(answer: ClassifyAnswer, paths: readonly string[]): FolderSourceSummary {
  const sources = paths.map((path, position): FolderSource => {
    // Matched by index, so the answer may come in another order or leave paths out. A path given
    // twice keeps two entries.
    const found = answer.sources?.find(({ index }) => index === position);
    if (found?.kind === "folder" || found?.kind === "eagle-library") return { path, kind: found.kind };
    // An unknown kind or a missing entry counts as invalid too, with a general code if the server
    // gave none.
    return { path, kind: "invalid", code: found?.code ? String(found.code) : "IMPORT_DIRECTORY_NOT_FOUND" };
  });
  const count = (kind: FolderSource["kind"]) => sources.filter((source) => source.kind === kind).length;
  const counts = { folders: count("folder"), eagleLibraries: count("eagle-library"), invalid: count("invalid") };
  return { kind: kindOf(counts, sources.length), ...counts, sources };
}

/** What was recognised, in one sentence. */
export function describeRecognition(summary: FolderSourceSummary): string {
  const lead = translate(summary.kind === "invalid" ? "importDetection.notRecognized" : "importDetection.recognized");
  return `${lead} ${describeFolderSources(summary)}`;
}

export function describeFailedRecognition(error: unknown): string {
  return translate("importDetection.failed", failureReason(error));
}

/**
 * The mixed text takes all three counts, zeros included. "empty" has no text of its own and falls
 * through to the last line, with 0 folders.
 */
function describeFolderSources({ kind, folders, eagleLibraries, invalid }: FolderSourceSummary): string {
  if (kind === "mixed") return translate("importDetection.folderMixed", folders, eagleLibraries, invalid);
  if (kind === "invalid") return translate("importDetection.invalidFolders", invalid);
  if (kind === "eagle-library") return translate("importDetection.eagleLibraries", eagleLibraries);
  return translate("importDetection.folders", folders);
}

function kindOf(
  { folders, eagleLibraries, invalid }: Pick<FolderSourceSummary, "folders" | "eagleLibraries" | "invalid">,
  total: number,
): FolderSourceSummary["kind"] {
  // Must come before the next test, since with no paths 0 invalid of 0 would count as "invalid".
  if (total === 0) return "empty";
  if (invalid === total) return "invalid";
  // Some invalid paths are enough for "mixed": two folders and one invalid give it, as do one
  // folder and one library. Below this line a single valid kind is left.
  if (invalid > 0 || (folders > 0 && eagleLibraries > 0)) return "mixed";
  return eagleLibraries > 0 ? "eagle-library" : "folder";
}
