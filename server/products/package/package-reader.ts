import { createJobRunner } from "../../files/worker-jobs.ts";
import type { ContentChecksum } from "./package-checksums.ts";
import { type ProductPackCompatibility, validateProductPackCompatibility } from "./package-compatibility.ts";
import type { ProductPackAsset, ProductPackContents } from "./package-contents.ts";
import type { PackageJobs } from "./package-worker.ts";

/** A package that this installation can read. */
interface ProductPackArchive extends ProductPackContents {
  compatibility: ProductPackCompatibility;
}

const HALF_HOUR_MS = 30 * 60_000;

/** Packages come from outside: they are read beside the event loop, one at a time, in memory that has a bound. */
const runPackageJob = createJobRunner<PackageJobs>("server/products/package/package-worker", {
  timeoutMs: HALF_HOUR_MS,
});

/** What is in a package, whether or not this installation can read it. */
export function readProductPackFile(filePath: string): Promise<ProductPackContents> {
  return runPackageJob("readContents", filePath);
}

export async function openProductPackFile(filePath: string): Promise<ProductPackArchive> {
  const contents = await readProductPackFile(filePath);
  return { ...contents, compatibility: validateProductPackCompatibility(contents) };
}

/** Also reads all files of the product, and refuses a package in which one is damaged. */
export async function inspectProductPackFile(filePath: string): Promise<ProductPackArchive & { totalBytes: number }> {
  const pack = await openProductPackFile(filePath);
  return { ...pack, totalBytes: await runPackageJob("hashAssets", filePath) };
}

/**
 * Answers a function that writes one of the package's files after the other into new files. Together they stay within
 * the bounds for a package. What was written before a failure stays.
 */
export function createProductPackExtractor(filePath: string) {
  let unpackedBytes = 0;
  return async function extract(asset: ProductPackAsset, destinationPath: string): Promise<ContentChecksum> {
    const content = await runPackageJob("extractAsset", filePath, asset, destinationPath, unpackedBytes);
    unpackedBytes += content.bytes;
    return content;
  };
}
