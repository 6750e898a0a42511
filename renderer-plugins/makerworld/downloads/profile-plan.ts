import { recordOrEmpty } from "../../../common/exact-record.ts";
import { pause } from "../../shared/pause.ts";
import { isLoadable } from "../addresses.ts";
import { isChallenge, needsSignIn } from "../cloud/cloud-refusals.ts";
import { firstOf, firstText } from "../cloud/cloud-values.ts";
import type { AssetFile, RemoteFile } from "../host-api.ts";
import type { CloudRecord, Downloads, MakerWorld, MakerWorldError } from "../makerworld.ts";
import { profileFilename, profileIdentity } from "./print-profiles.ts";

/** The program takes no more files in one request. */
const MAX_FILES = 80;

const noProfile = (code: "NO_PROFILE_REQUESTS" | "PROFILE_REQUESTS_FAILED" | "PROFILE_URL_MISSING") =>
  Object.assign(new Error(code), { code });
/** With such an address, the program would refuse all files together. */
const foreignHost = () =>
  Object.assign(new Error("The profile lies on a foreign host."), { code: "MAKERWORLD_FOREIGN_HOST" });

/** Finds out which print profiles of a design are missing, and where they can be had. */
export const profilePlan: Pick<Downloads, "_profileDownload" | "_resolveProjectProfiles"> & ThisType<MakerWorld> = {
  async _profileDownload(instance, remoteModelId, region) {
    if (instance.id) {
      const path = `/v1/design-service/instance/${encodeURIComponent(String(instance.id))}/f3mf?type=download`;
      try {
        const link = await this._bambuJson(path, { region });
        if (addressOf(link)) return link;
      } catch (error) {
        // Only a missing one is asked for elsewhere: who is refused here mustn't knock at another door.
        if ((error as MakerWorldError).upstreamStatus !== 404) throw error;
      }
    }
    const profileId = encodeURIComponent(firstText(instance, "profileId", "profile_id", "id"));
    const modelId = encodeURIComponent(String(remoteModelId));
    return this._bambuJson(`/v1/iot-service/api/user/profile/${profileId}?model_id=${modelId}`, { region });
  },

  async _resolveProjectProfiles(design, remoteModelId, region, stored = []) {
    const { present, legacyNames } = readStoredFiles(stored);
    const expected = new Set<string>();
    const files: RemoteFile[] = [];
    const count = { unidentified: 0, requests: 0, failures: 0 };
    let skippedLegacy = false;
    for (const instance of instancesOf(design)) {
      const identity = profileIdentity(instance);
      if (!identity) count.unidentified++;
      if (!identity || expected.has(identity)) continue;
      expected.add(identity);
      if (present.has(identity) || files.length >= MAX_FILES) continue;
      if (count.requests++ > 0) await pause(500, 1000);
      await waitForTurn(this);
      try {
        const link = await this._profileDownload(instance, remoteModelId, region);
        const url = addressOf(link);
        if (!url) continue;
        const rawName = firstText(link, "filename", "name") || firstText(instance, "name", "title");
        const filename = profileFilename(rawName, `profile_${identity.split(":").at(-1)}`);
        // It came before profiles were told apart: another copy would lie beside it.
        if (isLegacy(legacyNames, rawName, filename)) skippedLegacy = true;
        else if (!isLoadable(url)) throw foreignHost();
        else files.push({ id: identity, url, filename, source: "makerworld", kind: "print_profile" });
      } catch (error) {
        // With these, the next request would end the same way.
        if (isChallenge(error as MakerWorldError) || needsSignIn(error as MakerWorldError)) throw error;
        count.failures++;
        warnOf(error as MakerWorldError);
      }
    }
    const already = [...expected].filter((identity) => present.has(identity));
    if (files.length === 0 && already.length === 0 && !skippedLegacy) {
      if (count.requests === 0) throw noProfile("NO_PROFILE_REQUESTS");
      throw noProfile(count.failures > 0 ? "PROFILE_REQUESTS_FAILED" : "PROFILE_URL_MISSING");
    }
    const total = Math.max(expected.size + count.unidentified, reportedCount(design));
    return { files, expected, already, total, skippedLegacy };
  },
};

/** Ends when a download may ask the cloud. A download that outlives the plug-in stops here. */
export async function waitForTurn(plugin: MakerWorld): Promise<void> {
  await plugin._rl.wait();
  if (plugin._deactivating) throw new Error("The plug-in was switched off during the download.");
}

export function instancesOf({ instances }: CloudRecord): CloudRecord[] {
  return Array.isArray(instances) ? instances.map(recordOrEmpty) : [];
}

function addressOf(link: CloudRecord): string {
  return firstText(link, "url", "download_url");
}

/** The profiles that are there, and the names of files that may be others. */
function readStoredFiles(stored: readonly AssetFile[]) {
  const downloaded = stored.filter((file) => file.downloaded);
  const names = downloaded.flatMap(({ mediaId, name, localName }) => (mediaId ? [] : [name, localName]));
  return {
    present: new Set(downloaded.map(({ mediaId }) => mediaId)),
    legacyNames: new Set(names.flatMap((name) => (name ? [name.toLowerCase()] : []))),
  };
}

function isLegacy(legacyNames: ReadonlySet<string>, rawName: string, filename: string): boolean {
  const names = [rawName, filename, filename.replace(/[^A-Za-z0-9._-]/g, "_")];
  return names.some((name) => legacyNames.has(name.toLowerCase()));
}

/** Neither addresses, which are signed, nor the cloud's own words get into the log. */
function warnOf({ code, upstreamStatus }: MakerWorldError): void {
  const isPlain = /^(MAKERWORLD_[A-Z0-9_]{1,40}|ERR_[A-Z0-9_]{1,32}|E[A-Z0-9_]{1,32})$/.test(String(code));
  console.warn("[MakerWorld] profile URL request failed", {
    code: isPlain ? code : "PROFILE_REQUEST_FAILED",
    status: Number.isInteger(upstreamStatus) ? upstreamStatus : 0,
  });
}

/** The cloud may list fewer instances than it says there are. */
function reportedCount(design: CloudRecord): number {
  const count = Number(firstOf(design, "instanceCount", "instance_count"));
  return Number.isInteger(count) ? count : 0;
}
