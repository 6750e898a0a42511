import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { Failure } from "../../../common/failure.ts";
import { freeNameWithUnderscore } from "../../files/free-name.ts";
import { isPathTaken } from "../../files/import-atomic-writer.ts";
import type { ImportRunStore } from "../../imports/import-run-store.ts";
import { holdsPrivateData } from "../../imports/private-text.ts";
import { type FetchedLibrary, storeFetchedAsset } from "../../imports/remote/fetched-asset.ts";
import { findRelatedCollection } from "../../imports/remote/related-collection.ts";
import { openFetchFolder } from "../fetch-folder.ts";
import { beginSiteRun, endFailedRun } from "../site-run.ts";
import { type PlatformSite, type SiteAccess, type SiteModel, titlePartOf, type WantedModel } from "./platform-site.ts";

interface GrabLibrary extends FetchedLibrary {
  importRunStore: ImportRunStore;
}

/** Brings a model that a search has found into the library, unless it is there already. */
export async function grabModel(
  library: GrabLibrary,
  site: PlatformSite,
  access: SiteAccess,
  wanted: WantedModel,
  actor?: EventActor,
) {
  if (!access.key && site.missingKey.grab) throw new Failure(401, site.missingKey.grab);
  if (!wanted.id) throw new Failure(400, "id required");
  const run = beginPlatformRun(library.importRunStore, site, wanted, actor);
  try {
    const found = await site.findModel(access, wanted);
    const existingId = findGrabbed(library.db, site, wanted);
    if (existingId) {
      const receipt = run.finish({ status: "reused", existingId, files: 0 });
      return { success: true, alreadyExists: true, filesCount: 0, receipt };
    }
    const model = await storeModel(library, site, wanted, found, { actor, passCheckPoint: run.passCheckPoint });
    const filesCount = model.files.filter(({ downloaded }) => downloaded).length;
    const reason = filesCount > 0 ? describeMissing(model.files) : undefined;
    const receipt = run.finish({ status: "imported", id: model.id, files: filesCount, reason });
    return { success: true, model, filesCount, receipt };
  } catch (error) {
    throw endFailedRun(run, error, { statusCode: 500, note: site.importFailed });
  }
}

function beginPlatformRun(
  importRunStore: ImportRunStore,
  { source }: PlatformSite,
  { id, title }: WantedModel,
  actor?: EventActor,
) {
  const planId = randomUUID();
  const opaqueId = plainId(id) || planId;
  return beginSiteRun(importRunStore, {
    entrypoint: "platform-grab",
    planId,
    key: `platform:${source}:${opaqueId}`,
    displayName: title || `${source} ${opaqueId}`,
    actor,
  });
}

function findGrabbed(db: Database, { source }: PlatformSite, { id }: WantedModel): string | undefined {
  return db
    .prepare<[string, string], string>("SELECT id FROM models WHERE modelId = ? AND source = ? AND deleted = 0")
    .pluck()
    .get(id, source);
}

function storeModel(
  library: GrabLibrary,
  { source, pageOf }: PlatformSite,
  { id: modelId }: WantedModel,
  { name, tags, fetchFiles }: SiteModel,
  { actor, passCheckPoint }: { actor?: EventActor; passCheckPoint: () => Promise<void> },
) {
  // Its asset may lie in the trash, or somebody else's files where it was.
  const isTaken = (folder: string) => isPathTaken(join(library.DIRS.downloads, folder));
  const asset = {
    id: randomUUID(),
    name,
    folder: freeNameWithUnderscore(`${source}_${plainId(modelId)}_${titlePartOf(name)}`, isTaken),
    source,
    sourceUrl: pageOf(modelId),
    modelId,
    tags: tags ?? [],
    collectionId: findRelatedCollection(library.db, [name, ...(tags ?? [])], { partsOnly: !tags }),
  };
  const fetchContent = async (folder: string) => {
    const content = await fetchFiles(openFetchFolder(folder), passCheckPoint);
    await passCheckPoint();
    return { ...content, images: [] };
  };
  const announcedBy = { type: "user", id: actor?.id ?? "local" };
  return storeFetchedAsset(library, asset, fetchContent, { actor, announcedBy, createdBy: `${source}-grab` });
}

/** What the import's record says when the site gave some of the files alone. */
function describeMissing(files: readonly AssetFileEntry[]): string | undefined {
  const missing = files.filter(({ downloaded }) => !downloaded);
  if (missing.length === 0) return undefined;
  // One "cookie cutter.stl" would have the record drop the whole text.
  const names = missing.map(({ name }) => name ?? "").filter((name) => !holdsPrivateData(name));
  return [`${missing.length} of ${files.length} files not downloaded`, names.join(", ")].filter(Boolean).join(": ");
}

/** A site's id as it can stand in the names of folders and records. */
function plainId(id: string): string {
  return id.replace(/[^A-Za-z0-9_.-]/g, "").slice(0, 96);
}
