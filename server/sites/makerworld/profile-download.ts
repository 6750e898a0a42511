import { statSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { recordOrEmpty } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { firstText, listOf } from "../../../common/product/loose-values.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { arrivalPath } from "../../assets/places/storage-disk.ts";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { freeNameWithUnderscore } from "../../files/free-name.ts";
import { removeWhenFree, renameWhenFreeSync } from "../../files/held-files.ts";
import type { ImportRunStore } from "../../imports/import-run-store.ts";
import { type AttachLibrary, attachFetchedFiles, isReplaceable } from "../../imports/remote/fetched-files.ts";
import { unlessRefused } from "../fetch-folder.ts";
import { endFailedRun, SiteRefusal, type SiteRun } from "../site-run.ts";
import type { MakerWorldAccounts } from "./accounts.ts";
import type { BambuApi } from "./bambu-api.ts";
import {
  downloadPresigned,
  NOTHING_DOWNLOADED,
  profileIdOf,
  readDesign,
  readProfile,
  requireDesign,
  safeFilename,
  type WantedDesign,
} from "./design.ts";
import { beginMakerWorldRun, EXTENSION, FILE_ACTOR } from "./makerworld-run.ts";

type Services = AttachLibrary &
  ChangeServices &
  Pick<MakerWorldAccounts, "readAuth"> &
  BambuApi &
  Pick<OutboundHttp, "getAgent"> & { importRunStore: ImportRunStore };

/** A profile that has arrived whole, at a temporary path. */
interface ArrivedProfile {
  path: string;
  name: string;
  localName: string;
}

const missingTarget = () => new Failure(404, "Target asset was not found.");

/** Downloads the print profiles of a design into an asset, or, where none is named, into the downloads folder. */
export async function downloadProfiles(
  services: Services,
  { address, assetId }: { address: unknown; assetId: string | undefined },
  actor?: EventActor,
) {
  const design = requireDesign(services, address);
  const target = assetId ? services.getModelById(assetId) : null;
  if (assetId && !target) throw missingTarget();
  const run =
    target &&
    beginMakerWorldRun(services.importRunStore, design, { title: target.name, actor, targetAssetId: target.id });
  const arrived: ArrivedProfile[] = [];
  try {
    await fetchProfiles(services, design, run, arrived);
    if (arrived.length === 0) throw new SiteRefusal(502, NOTHING_DOWNLOADED);
    await run?.passCheckPoint();
    const files = target ? await attach(services, target, arrived) : keep(services, arrived);
    const receipt = run?.finish({ status: "imported", id: target!.id, files: files.length }) ?? null;
    return { success: true, files, receipt };
  } catch (error) {
    throw endFailedRun(run, error, { statusCode: 502, note: "MakerWorld download failed." });
  } finally {
    for (const { path } of arrived) removeWhenFree(path);
  }
}

async function fetchProfiles(
  services: Services,
  wanted: WantedDesign,
  run: SiteRun | null,
  arrived: ArrivedProfile[],
): Promise<void> {
  const design = await readDesign(services, wanted);
  const modelId = firstText(design.modelId, design.model_id, design.id) ?? "";
  const instances = listOf(design.instances ?? design.designFiles ?? design.files).map(recordOrEmpty);
  const seen = new Set<string>();
  for (const instance of instances) {
    await run?.passCheckPoint();
    const id = profileIdOf(instance);
    if (!id || seen.has(id)) continue;
    seen.add(id);
    await unlessRefused(async () => {
      const profile = await readProfile(services, wanted, modelId, id);
      if (!profile) return;
      const path = arrivalPath(services.DIRS.downloads);
      await downloadPresigned(services, profile.address, path);
      const wantedName = firstText(profile.filename, profile.name, instance.name);
      const name = safeFilename(wantedName, `profile_${id}.3mf`);
      const prefix = `mw_${wanted.designId}_${id}`;
      arrived.push({ path, name, localName: safeFilename(`${prefix}_${name}`, `${prefix}.3mf`) });
    });
  }
}

/** The asset may have changed meanwhile: the files join it as it is now. */
async function attach(services: Services, { id }: ThinAssetRecord, arrived: readonly ArrivedProfile[]) {
  const asset = services.getModelById(id);
  if (!asset) throw new Error(missingTarget().message);
  const files = arrived.map(({ path, name, localName }) => ({
    path,
    filename: localName,
    described: { name, url: null },
    previous: asset.files.find((entry) => entry.localName === localName && isReplaceable(entry)),
  }));
  const stored = await attachFetchedFiles(services, asset, files, FILE_ACTOR);
  const event = { type: "model.updated", payload: { id, field: "files" } };
  recordAssetChange(services, { actor: EXTENSION, id, sidecarsOf: [id], workedOn: [id], event });
  return stored.map(({ name, localName, size }) => ({ name, localName, size }));
}

/** An earlier download of the same profile is replaced, but never the file of an asset. */
function keep({ db, DIRS }: { db: Database; DIRS: { downloads: string } }, arrived: readonly ArrivedProfile[]) {
  const findOwner = db.prepare<[string]>("SELECT 1 FROM model_files WHERE localName = ? COLLATE NOCASE");
  return arrived.map(({ path, name, localName: wantedName }) => {
    const localName = freeNameWithUnderscore(wantedName, (candidate) => findOwner.get(candidate) !== undefined);
    renameWhenFreeSync(path, join(DIRS.downloads, localName));
    return { name, localName, size: statSync(join(DIRS.downloads, localName)).size };
  });
}
