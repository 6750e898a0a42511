/*
 * Carries out the package jobs that the reader sends: listing the contents, hashing all assets, or
 * unpacking one. Each job gets its package through a small cache and picks entries from that
 * package's index. Expansion budgets aren't cached with it but made anew for each job.
 */
import { stat } from "node:fs/promises";
import { createParseCache } from "../../files/parse-cache.ts";
import { answerJobs } from "../../files/worker-jobs.ts";
import { createProductPackExpansionBudget } from "./expansion-budget.ts";
import type { ContentChecksum } from "./package-checksums.ts";
import {
  type OpenedPackage,
  openPackage,
  type ProductPackAsset,
  type ProductPackContents,
} from "./package-contents.ts";
import { extractProductPackEntry, hashProductPackEntry } from "./package-files.ts";

/**
 * The reader asks for jobs by these key names and takes their argument types from here, so
 * renaming one or changing its parameters affects the calls there.
 */
const jobs = { readContents, hashAssets, extractAsset };
export type PackageJobs = typeof jobs;

answerJobs(jobs);

async function readContents(filePath: string): Promise<ProductPackContents> {
  return (await openOnce(filePath)).contents;
}

/** Reads all files of the product, and answers how many bytes they are. */
async function hashAssets(filePath: string): Promise<number> {
  const { contents, entries } = await openOnce(filePath);
  // One budget serves the whole loop, so the assets are bounded by their sum and not just one by
  // one.
  const budget = createProductPackExpansionBudget();
  let totalBytes = 0;
  for (const asset of contents.assets) {
    // The assets were listed from this same index, so each name is found in it.
    const { bytes } = await hashProductPackEntry({ ...asset, entry: entries.get(asset.name)!, budget });
    totalBytes += bytes;
  }
  return totalBytes;
}

async function extractAsset(
  filePath: string,
  asset: ProductPackAsset,
  destinationPath: string,
  unpackedBytes: number,
): Promise<ContentChecksum> {
  const { entries } = await openOnce(filePath);
  // Each extraction is a separate job with a new budget. Starting from what earlier ones unpacked,
  // say 5 bytes after a 5-byte photo, keeps the bound on their sum.
  const budget = createProductPackExpansionBudget(unpackedBytes);
  return extractProductPackEntry({ ...asset, entry: entries.get(asset.name)!, budget }, destinationPath);
}

/** The files of a package are asked for one by one: its list of entries needn't be read for each. */
const opened = createParseCache<OpenedPackage>(4);

async function openOnce(filePath: string): Promise<OpenedPackage> {
  // The time is taken before the package is opened. If the file is replaced meanwhile, the result
  // is stored under the old time and the next call opens it again.
  const { mtimeMs } = await stat(filePath);
  const known = opened.get(filePath, mtimeMs);
  if (known) return known;
  const pack = await openPackage(filePath);
  // Reached only after a successful opening, so a refused package is examined anew each time.
  opened.set(filePath, mtimeMs, pack);
  return pack;
}
