import type { Database } from "better-sqlite3";
import type { OwnedTarget } from "../../files/owned-path-operations.ts";
import { askLibrary } from "../library-questions.ts";
import { type LibraryFolders, pathOfPlace } from "./asset-places.ts";
import { findPlaceUsers } from "./place-users.ts";

/** Whether nobody uses a place, or only those who are about to lose it. */
type IsUnused = (place: OwnedTarget, isLeaving?: (assetId: string) => boolean) => boolean;

/**
 * Does work that has to know who uses which of some places, such as removing them. The whole library is looked through
 * beside the event loop, and whoever has changed since is looked at again: each answer is true at its moment.
 */
export async function withPlaceUsers<Result>(
  { db, DIRS }: { db: Database; DIRS: LibraryFolders },
  places: readonly OwnedTarget[],
  work: (isUnused: IsUnused) => Result | Promise<Result>,
): Promise<Result> {
  const { changed, stop } = watchPlaces(db);
  try {
    const { downloads, covers, images } = DIRS;
    const users = await askLibrary(db, "findPlaceUsers", { downloads, covers, images }, places);
    return await work(function isUnused(place, isLeaving = () => false) {
      const path = pathOfPlace(place);
      for (const id of users.get(path) ?? []) if (!changed.has(id) && !isLeaving(id)) return false;
      const latest = changed.size > 0 ? findPlaceUsers({ db, DIRS }, [place], [...changed]).get(path)! : [];
      return [...latest].every(isLeaving);
    });
  } finally {
    stop();
  }
}

/** For each library, the sets in which those who watch it gather changed assets. */
const watchers = new WeakMap<Database, Set<Set<string>>>();

/** Gathers the assets that come to use other places. */
function watchPlaces(db: Database): { changed: ReadonlySet<string>; stop: () => void } {
  const gathering = watchers.get(db) ?? new Set();
  if (!watchers.has(db)) {
    watchers.set(db, gathering);
    reportChanges(db, (id) => {
      for (const changed of gathering) changed.add(id);
    });
  }
  const changed = new Set<string>();
  gathering.add(changed);
  return { changed, stop: () => gathering.delete(changed) };
}

/** The triggers last as long as the connection, and only its own changes set them off. */
function reportChanges(db: Database, report: (assetId: string) => void): void {
  db.function("report_changed_places", (assetId) => {
    report(String(assetId));
    return null;
  });
  const changes = {
    "INSERT ON main.models": "id",
    "UPDATE OF folder, cover, images, files ON main.models": "id",
    "INSERT ON main.model_files": "modelId",
    "UPDATE OF modelId, localName ON main.model_files": "modelId",
  };
  for (const [index, [change, column]] of Object.entries(changes).entries()) {
    db.exec(`
      CREATE TEMP TRIGGER changed_places_${index} AFTER ${change} BEGIN SELECT report_changed_places(new.${column}); END
    `);
  }
}
