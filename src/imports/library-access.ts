import { type AppContext, standBy } from "../shell/app-context.ts";

type Library = Pick<AppContext, "fetchModels" | "openDetail" | "openDetailById">;

/** What imports do with the library when they have changed it. */
export let library: Library = standBy;

export function initLibraryAccess(given: Library): void {
  library = given;
}

/** The server counts the library anew when its last count is this old. */
const COUNTS_KEPT_MS = 5000;

/** Shows what has come in: the assets at once, the sidebar's figures as soon as the server has counted them. */
export async function showImportedAssets(): Promise<void> {
  setTimeout(() => void library.fetchModels(), COUNTS_KEPT_MS);
  await library.fetchModels();
}
