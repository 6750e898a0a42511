import { isPlainRecord, textOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { listOf } from "../../../common/product/loose-values.ts";
import type { AssetRecord } from "../../db/asset-record.ts";
import { checksumBuffer, checksumsByName, readDigest } from "./package-checksums.ts";

/** One field in which two products differ, each value in short. */
export interface ProductPackDifference {
  field: string;
  existing: unknown;
  incoming: unknown;
}

/** What tells where and when a product was stored, and nothing about the product. */
const VOLATILE_KEYS: ReadonlySet<string> = new Set([
  "packageIdentity",
  "packageId",
  "capturedAt",
  "updatedAt",
  "importedAt",
  "exportedAt",
  "generatedAt",
  "importedFrom",
  "checksum",
  "localName",
  "assetId",
  "originalAssetId",
]);

/** Parameters of an address that let somebody in for a while. */
const TRANSIENT_PARAMETER =
  /^(?:x-(?:amz|goog)-.*|awsaccesskeyid|signature|sig|token|access_token|auth|authorization|expires|expiry|policy|key-pair-id)$/i;

const COMPARED_VALUES = ["title", "sku", "sourceUrl", "version", "price", "currency", "stock"];
const COMPARED_LISTS = ["variants", "media"];
const MAX_SUMMARY_LENGTH = 240;

/** The same for all packages of one product with the same files, whatever these are called. */
export function productPackIdentity(product: unknown, checksums: UnknownRecord): string {
  const record = canonicalText(product);
  const files = JSON.stringify(contentDigests(checksums));
  return checksumBuffer(`{${record === undefined ? "" : `"product":${record},`}"contentSha256":${files}}`);
}

/** The digests of an asset's files in the form of a package's, so that both have comparable identities. */
export function modelProductPackChecksums({ files }: Pick<AssetRecord, "files">): UnknownRecord {
  const digests = files.map(({ checksum }, index) => [`assets/${index}`, { sha256: readDigest(checksum) }]);
  return { files: Object.fromEntries(digests) };
}

export function compareProductPackIdentityFields(existing: UnknownRecord, incoming: UnknownRecord) {
  const differences: ProductPackDifference[] = [];
  for (const field of COMPARED_VALUES) {
    if (canonicalText(existing[field]) === canonicalText(incoming[field])) continue;
    const summarize = field === "sourceUrl" ? summarizeAddress : summarizeValue;
    differences.push({ field, existing: summarize(existing[field]), incoming: summarize(incoming[field]) });
  }
  for (const field of COMPARED_LISTS) {
    const [before, after] = [existing, incoming].map((record) => canonicalItems(listOf(record[field])));
    if (before!.join() === after!.join()) continue;
    differences.push({ field, existing: summarizeList(before!), incoming: summarizeList(after!) });
  }
  return differences;
}

function contentDigests(checksums: UnknownRecord): string[] {
  return Object.entries(checksumsByName(checksums))
    .filter(([name]) => name === "" || name.replaceAll("\\", "/").startsWith("assets/"))
    .map(([, value]) => readDigest(value))
    .filter((digest) => /^[0-9a-f]{64}$/.test(digest))
    .sort();
}

/** One text for all values that mean the same: JSON with sorted keys, without what is volatile. None for nothing. */
function canonicalText(value: unknown, key = ""): string | undefined {
  if (value === undefined || value === null || value === "") return undefined;
  if (Array.isArray(value)) return `[${canonicalItems(value).join()}]`;
  if (isPlainRecord(value)) return `{${canonicalMembers(value).join()}}`;
  return JSON.stringify(typeof value === "string" && /ur[li]$/i.test(key) ? canonicalAddress(value) : value);
}

function canonicalItems(list: readonly unknown[]): string[] {
  return list.map((item) => canonicalText(item)).filter((text) => text !== undefined);
}

function canonicalMembers(record: UnknownRecord): string[] {
  return Object.keys(record)
    .sort()
    .flatMap((key) => {
      const text = VOLATILE_KEYS.has(key) ? undefined : canonicalText(record[key], key);
      return text === undefined ? [] : `${JSON.stringify(key)}:${text}`;
    });
}

function canonicalAddress(text: string): string {
  const address = URL.canParse(text) ? new URL(text) : null;
  if (!address || !/^https?:$/.test(address.protocol)) return text;
  for (const name of [...address.searchParams.keys()]) {
    if (TRANSIENT_PARAMETER.test(name)) address.searchParams.delete(name);
  }
  address.searchParams.sort();
  address.hash = "";
  return address.href;
}

function summarizeValue(value: unknown): unknown {
  return typeof value === "string" ? value.slice(0, MAX_SUMMARY_LENGTH) : (value ?? null);
}

/** Without its query, which may let somebody in. */
function summarizeAddress(value: unknown): string {
  const text = textOrEmpty(value);
  const { origin, pathname } = URL.canParse(text) ? new URL(text) : { origin: "", pathname: text };
  return (origin + pathname).slice(0, MAX_SUMMARY_LENGTH);
}

function summarizeList(items: readonly string[]): { count: number; digest: string } {
  return { count: items.length, digest: checksumBuffer(`[${items.join()}]`).slice(0, 16) };
}
