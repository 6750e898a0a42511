import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { matchesDomainPattern } from "../../../common/plugin-platform.ts";
import { firstText, listOf, numberOf, textOf } from "../../../common/product/loose-values.ts";
import { type FetchFolder, fetchedFile } from "../fetch-folder.ts";
import { knownFile, localNameOf, nothingDownloaded, type SiteAccess } from "./platform-site.ts";

/** How a site lists the files of a model. */
interface FileList {
  /** What the site is called in messages. */
  label: string;
  /** Where a file's name may stand, the best place first. */
  nameFields: readonly string[];
  /** The value of the query that holds the key. */
  keyField: string;
  /** All hosts of the site lie in it. */
  domain: string;
}

/**
 * Fetches one after the other the files that a site lists. One that it doesn't give is listed as not downloaded; when it
 * gives none, that is a failure.
 */
export async function fetchListedFiles(
  { key, downloadToFile }: Pick<SiteAccess, "key" | "downloadToFile">,
  { label, nameFields, keyField, domain }: FileList,
  listed: unknown,
  folder: FetchFolder,
  passCheckPoint: () => Promise<void>,
): Promise<AssetFileEntry[]> {
  const fetched: AssetFileEntry[] = [];
  const offered = listOf(listed)
    .map(recordOrEmpty)
    .filter((file) => textOf(file.download_url));
  for (const file of offered) {
    await passCheckPoint();
    const address = textOf(file.download_url);
    const localName = await folder.fetchFile(nameOf(file), (path) =>
      downloadToFile(withKey(address), path, { retries: 3 }),
    );
    fetched.push(localName ? fetchedFile(localName, numberOf(file.size) ?? 0) : knownFile(nameOf(file), file.size));
  }
  if (offered.length > 0 && !fetched.some(({ downloaded }) => downloaded)) throw nothingDownloaded(label);
  return fetched;

  function nameOf(file: UnknownRecord): string {
    return localNameOf(firstText(...nameFields.map((field) => file[field])) ?? "", `file_${textOf(file.id)}`);
  }

  /** Files may lie with somebody else, whom the key is no business of. */
  function withKey(address: string): string {
    const url = new URL(address);
    const isOwn = url.protocol === "https:" && matchesDomainPattern(url.hostname, `*.${domain}`);
    if (isOwn) url.searchParams.set(keyField, key);
    return url.href;
  }
}
