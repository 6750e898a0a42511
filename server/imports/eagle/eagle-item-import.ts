/*
 * Turns one item that was decided as "create" into a stored asset. The media file, and for a
 * picture its cover, are first staged through a writer; the rows are inserted in the writer's
 * commit, and the change is recorded after that. Items of one import share a target whose exists
 * flag tells whether the collection's row must still be inserted, so they have to be imported one
 * after the other.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { storeNewAsset } from "../../assets/unfinished-assets.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import type { CopyFileIndependent } from "../../files/file-copy.ts";
import { digestFile } from "../../files/file-digest.ts";
import { hasFileChanged } from "../../files/file-state.ts";
import type { AtomicImportWriter } from "../../files/import-atomic-writer.ts";
import { eagleSourceHash, normalizeEagleSourceUrl } from "./eagle-import-adapter.ts";
import type { NewEagleItem, UsableEntry } from "./eagle-item-decision.ts";
import { type EagleTarget, insertTarget } from "./eagle-target.ts";
import { safeEagleFilename, safeEagleNotes, safeEagleTags } from "./eagle-texts.ts";

export interface EagleImportLibrary extends ChangeServices, Pick<AssetServices, "getModelById" | "insertAsset"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  generateModelCode: GenerateModelCode;
}

/** What all items of an import share. */
export interface EagleImportContext {
  library: EagleImportLibrary;
  actor: EventActor;
  /** Gets its row together with the first asset. */
  target: EagleTarget;
  copyFile: CopyFileIndependent;
}

/** Pictures, which are their own covers. */
const EAGLE_IMAGE_EXTS: ReadonlySet<string> = new Set([
  "avif",
  "bmp",
  "gif",
  "heic",
  "jpeg",
  "jpg",
  "png",
  "svg",
  "tif",
  "tiff",
  "webp",
]);

/** Makes an asset of an item, and answers its id. A failure leaves nothing of it. */
export async function importEagleItem(
  context: EagleImportContext,
  { entry, fileHash: knownHash, state }: NewEagleItem,
  name: string,
): Promise<string> {
  const { library, actor, target } = context;
  const { metadata } = entry;
  const id = randomUUID();
  const isFirst = !target.exists;
  await storeNewAsset(library, id, async (writer) => {
    const { file, cover, copy } = await copyEagleMediaIntoLibrary(context, writer, entry, id);
    // The known digest was taken from the source, which may have changed since its state was read.
    // In that case the copy is digested instead, because that is the file the asset keeps.
    const fileHash = (await hasFileChanged(entry.mediaPath, state)) ? await digestFile(copy) : knownHash;
    await writer.settle();
    // The callback is synchronous, so the copies and the digest must be finished before it.
    writer.commit(() => {
      if (isFirst) insertTarget(library.db, target);
      library.insertAsset(
        {
          id,
          code: library.generateModelCode(),
          name,
          cover,
          source: "eagle",
          sourceUrl: normalizeEagleSourceUrl(metadata),
          files: [file],
          tags: safeEagleTags(metadata.tags),
          notes: safeEagleNotes(metadata.annotation),
          collectionId: target.id,
          fileHash,
          sourceHash: eagleSourceHash(entry),
          storageMode: "managed",
        },
        actor.id || "local",
      );
    });
  });
  // Set only once the asset is stored: when the first item fails, the flag stays false and the
  // next one inserts the collection.
  target.exists = true;
  announce(context, id, isFirst);
  return id;
}

async function copyEagleMediaIntoLibrary(
  { library: { DIRS }, copyFile }: EagleImportContext,
  writer: AtomicImportWriter,
  { mediaPath, mediaName, extension }: UsableEntry,
  id: string,
) {
  const ownName = `eagle-${id}.${extension}`;
  const name = safeEagleFilename(mediaName, ownName);
  // For "Lamp.png" and an id X this gives "eagle-X-Lamp.png", with "eagle-X.png" as the cover. The
  // id keeps items with the same file name apart.
  const localName = `eagle-${id}-${name}`;
  const copy = writer.stageFile(join(DIRS.downloads, localName));
  const size = await copyFile(mediaPath, copy);
  const cover = EAGLE_IMAGE_EXTS.has(extension) ? ownName : null;
  // Taken from the copy and not from the library, so that cover and asset hold the same picture
  // even if the source changes in the meantime.
  if (cover) await copyFile(copy, writer.stageFile(join(DIRS.covers, cover)));
  return { file: { name, localName, size, url: null, downloaded: true }, cover, copy };
}

/** The asset is in the library now: nothing that fails here may make its import fail. */
function announce({ library, actor, target }: EagleImportContext, id: string, isFirst: boolean): void {
  try {
    // The collection goes first, so that the asset's event refers to one that has been announced
    // already.
    if (isFirst) {
      const after = { id: target.id, name: target.name };
      const event = { type: "collection.created", payload: after };
      recordAssetChange(library, { actor, resource: "collections", id: target.id, after, audit: "CREATE", event });
    }
    const after = library.getModelById(id)!;
    const { name, source, collectionId } = after;
    const event = { type: "model.created", payload: { id, name, source, collectionId } };
    recordAssetChange(library, { actor, id, after, sidecarsOf: [id], audit: "CREATE", event });
  } catch (error) {
    console.warn("[Eagle] The new asset could not be announced:", (error as Error).message);
  }
}
