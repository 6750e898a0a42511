/*
 * Imports one MakerWorld design as a library asset and records the attempt as a run. The design is
 * read first; if its address is already in the library, the run ends as reused and nothing is
 * downloaded. Otherwise a description is built, and the store is given a callback that fills a
 * folder with cover, pictures and print profiles, one after another. Pictures and single profiles
 * may fail, but an import without any profile file is an error. Both outcomes and failures end the
 * same run.
 */
import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { firstText, listOf } from "../../../common/product/loose-values.ts";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import { freeNameWithUnderscore } from "../../files/free-name.ts";
import { isPathTaken } from "../../files/import-atomic-writer.ts";
import type { ImportRunStore } from "../../imports/import-run-store.ts";
import { type FetchedContent, type FetchedLibrary, storeFetchedAsset } from "../../imports/remote/fetched-asset.ts";
import { findRelatedCollection } from "../../imports/remote/related-collection.ts";
import { type FetchFolder, openFetchFolder, unlessRefused } from "../fetch-folder.ts";
import { tagNamesOf } from "../platforms/platform-site.ts";
import { endFailedRun, type SiteRun } from "../site-run.ts";
import type { MakerWorldAccounts } from "./accounts.ts";
import { type BambuApi, pause } from "./bambu-api.ts";
import {
  downloadPresigned,
  NOTHING_DOWNLOADED,
  pictureExtension,
  picturesOf,
  profileIdOf,
  readDesign,
  readProfile,
  requireDesign,
  safeFilename,
  type WantedDesign,
} from "./design.ts";
import { beginMakerWorldRun, EXTENSION, FILE_ACTOR } from "./makerworld-run.ts";

type Services = FetchedLibrary &
  Pick<MakerWorldAccounts, "readAuth"> &
  BambuApi &
  Pick<OutboundHttp, "getAgent" | "downloadToFile"> & { importRunStore: ImportRunStore };

const MAX_NAME_LENGTH = 240;
const MAX_TAGS = 32;
const MAX_PICTURES = 12;

/** Brings a design into the library with its pictures and print profiles, unless it is there already. */
export async function importDesign(
  services: Services,
  { address, title }: { address: unknown; title: string },
  actor?: EventActor,
) {
  // Stands before the run begins and outside the try, so an address refused here leaves no run to
  // be ended.
  const wanted = requireDesign(services, address);
  const run = beginMakerWorldRun(services.importRunStore, wanted, { title, actor });
  try {
    const design = await readDesign(services, wanted);
    const existingId = findImported(services.db, wanted);
    if (existingId) {
      const receipt = run.finish({ status: "reused", existingId, files: 0 });
      return { success: true, duplicate: true, model: services.getModelById(existingId), receipt };
    }
    const described = describeDesign(services, wanted, design);
    const modelId = described.modelId;
    // Handed over rather than called, since the folder's path comes from the store. The name
    // register opened here is shared by pictures and profiles, which keeps their names apart.
    const fetchContent = (folder: string) =>
      fetchDesign(services, { wanted, design, modelId, run }, openFetchFolder(folder));
    const by = { actor, announcedBy: EXTENSION, createdBy: FILE_ACTOR };
    const model = await storeFetchedAsset(services, described, fetchContent, by);
    const filesCount = model.files.length;
    const receipt = run.finish({ status: "imported", id: model.id, files: filesCount });
    return { success: true, model, filesCount, receipt };
  } catch (error) {
    throw endFailedRun(run, error, { statusCode: 502, note: "MakerWorld import failed." });
  }
}

function findImported(db: Database, { address }: WantedDesign): string | undefined {
  // Compares the exact address that describeDesign stores as sourceUrl. Deleted models don't
  // count, so a design can be imported again after its removal.
  return db.prepare<[string], string>("SELECT id FROM models WHERE sourceUrl = ? AND deleted = 0").pluck().get(address);
}

function describeDesign({ db, DIRS }: Services, { designId, address }: WantedDesign, design: UnknownRecord) {
  const id = randomUUID();
  const name = (firstText(design.title, design.name) ?? `Model ${designId}`).slice(0, MAX_NAME_LENGTH);
  const tags = tagNamesOf(design.tags ?? design.tagsTranslated).slice(0, MAX_TAGS);
  // The last dot and what follows it are dropped before the cut to 48 characters, so "Gear.3mf"
  // contributes "Gear" to the folder's name.
  const namePart = safeFilename(name, "model")
    .replace(/\.[^.]*$/, "")
    .slice(0, 48);
  // The same design may be there under another spelling of its address.
  const folder = freeNameWithUnderscore(`makerworld_${safeFilename(designId, id)}_${namePart}`, (candidate) =>
    isPathTaken(join(DIRS.downloads, candidate)),
  );
  return {
    id,
    name,
    folder,
    source: "makerworld",
    sourceUrl: address,
    modelId: firstText(design.modelId, design.model_id) ?? designId,
    tags,
    collectionId: findRelatedCollection(db, [name, ...tags]),
  };
}

interface DesignToFetch {
  wanted: WantedDesign;
  design: UnknownRecord;
  modelId: string;
  run: SiteRun;
}

/**
 * Works through the downloads in sequence and throws when no profile arrived, so pictures alone
 * never make an asset.
 */
async function fetchDesign(services: Services, toFetch: DesignToFetch, folder: FetchFolder): Promise<FetchedContent> {
  const { design, run } = toFetch;
  const instances = listOf(design.instances).map(recordOrEmpty);
  const coverAddress = firstText(design.coverUrl, design.coverPortrait, design.coverLandscape, design.cover);
  const cover = coverAddress ? await fetchPicture("cover", coverAddress) : null;
  const images: string[] = [];
  // The limit applies before downloading: of 20 pictures the first 12 are tried, and a failed one
  // isn't replaced by the thirteenth. The index goes into the name, so a failure leaves a gap, as
  // in image_0, image_2.
  for (const [index, address] of picturesOf(design, instances).slice(0, MAX_PICTURES).entries()) {
    await run.passCheckPoint();
    const image = await fetchPicture(`image_${index}`, address);
    if (image) images.push(image);
  }
  const files = await fetchProfiles(services, toFetch, instances, folder);
  if (files.length === 0) throw new Error(NOTHING_DOWNLOADED);
  await run.passCheckPoint();
  return { cover, images, files };

  function fetchPicture(stem: string, address: string): Promise<string | null> {
    // The extension must come from the address because the name is fixed before anything is
    // downloaded.
    return folder.fetchPicture(services, stem + pictureExtension(address), address);
  }
}

/**
 * Answers the files that arrived, in the order of the design's instances. A profile that can't be
 * had is left out, and the list may be empty, which fetchDesign turns into an error.
 */
async function fetchProfiles(
  services: Services,
  { wanted, modelId, run }: DesignToFetch,
  instances: readonly UnknownRecord[],
  folder: FetchFolder,
): Promise<AssetFileEntry[]> {
  const files: AssetFileEntry[] = [];
  for (const [index, instance] of instances.entries()) {
    // Kept outside unlessRefused, which would swallow an error from the check point as if just one
    // profile had failed.
    await run.passCheckPoint();
    const id = profileIdOf(instance);
    if (!id) continue;
    // Waits from half a second to just under one, and not before the first instance.
    if (index > 0) await pause(500, 500); // the service takes many requests at once for an attack
    // Covers the reading of the profile as well as its download, so one failure doesn't cost the
    // others. A full disk still gets through and ends the import.
    await unlessRefused(async () => {
      const profile = await readProfile(services, wanted, modelId, id);
      if (!profile) return;
      const wantedName = firstText(profile.filename, profile.name, instance.title);
      // The profile's id makes up the fallback name. fetchFile may change the wanted name to keep
      // it distinct, so only its answer tells where the file lies.
      const localName = await folder.fetchFile(safeFilename(wantedName, `profile_${id}.3mf`), (path) =>
        downloadPresigned(services, profile.address, path),
      );
      if (!localName) return;
      // Measured on disk after the download, so the entry holds the size of what was really
      // written.
      const { size } = statSync(join(folder.path, localName));
      // The name shown keeps the site's own spelling, while localName is the one that finds the
      // file in the folder.
      files.push({ name: profile.filename ?? localName, localName, size, downloaded: true, url: null });
    });
  }
  return files;
}
