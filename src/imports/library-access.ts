import { type AppContext, standBy } from "../shell/app-context.ts";

type Library = Pick<AppContext, "fetchModels" | "openDetailById">;

/** What imports do with the library when they have changed it. */
export let library: Library = standBy;

export function initLibraryAccess(given: Library): void {
  library = given;
}
