import { recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { firstText } from "../../../common/product/loose-values.ts";
import { PRODUCTPACK_SCHEMA, PRODUCTPACK_VERSION } from "../../../common/product/product-record.ts";
import { getProductPackFormat, listProductPackFormats, registerProductPackFormat } from "../productpack-registry.ts";
import type { ProductPackContents } from "./package-contents.ts";
import { refusePackage } from "./package-refusal.ts";

/** What packages compare their minimum version with. It belongs to the format: no release of the program changes it. */
const PLIVORA_PRODUCTPACK_APP_VERSION = "0.1.0-beta.1";

export interface ProductPackCompatibility {
  /** True for a package from before there were versions. */
  legacy: boolean;
  schema: string | null;
  version: string | null;
  warnings: ("PRODUCTPACK_LEGACY_UNVERIFIED" | "PRODUCTPACK_NEWER_MINOR_VERSION")[];
}

/** Of missing digests, so many are named. */
const MAX_NAMED = 100;

registerProductPackFormat(PRODUCTPACK_SCHEMA, {
  majorVersions: [readVersion(PRODUCTPACK_VERSION)!.major],
  version: PRODUCTPACK_VERSION,
});

/** Whether this installation can read a package; the first test that fails refuses it. */
export function validateProductPackCompatibility({
  manifest,
  product,
  checksums,
  hasChecksums,
  assets,
}: ProductPackContents): ProductPackCompatibility {
  const schema = firstText(manifest.schema, product.schema) ?? null;
  const version = firstText(manifest.version, product.version) ?? null;
  if (!schema && !version) {
    return { legacy: true, schema, version, warnings: ["PRODUCTPACK_LEGACY_UNVERIFIED"] };
  }
  const format = getProductPackFormat(schema ?? "");
  if (!format) {
    const supported = listProductPackFormats().map((known) => known.schema);
    throw refusePackage("PRODUCTPACK_SCHEMA_UNSUPPORTED", "ProductPack schema is not supported.", {
      supported,
      actual: schema,
    });
  }
  const declared = readVersion(version);
  if (!declared) {
    throw refusePackage("PRODUCTPACK_VERSION_INVALID", "ProductPack version is missing or invalid.", {
      actual: version,
    });
  }
  if (!format.majorVersions.includes(declared.major)) {
    throw refusePackage("PRODUCTPACK_VERSION_UNSUPPORTED", "ProductPack major version is not supported.", {
      supportedMajors: format.majorVersions,
      actual: version,
    });
  }
  requireAppVersion(manifest);
  if (!hasChecksums) throw refusePackage("PRODUCTPACK_CHECKSUMS_MISSING", "ProductPack checksums are required.");
  const unverified = assets.filter(({ expectedSha256 }) => !expectedSha256).map(({ name }) => name);
  if (unverified.length > 0) {
    throw refusePackage("PRODUCTPACK_CHECKSUMS_INCOMPLETE", "ProductPack checksums are missing or incomplete.", {
      missing: unverified.slice(0, MAX_NAMED),
      missingCount: unverified.length,
    });
  }
  const verdict = format.validate?.({ manifest, product, checksums, assetNames: assets.map(({ name }) => name) });
  if (verdict === false || (Array.isArray(verdict) && verdict.length > 0)) {
    throw refusePackage("PRODUCTPACK_FORMAT_VALIDATION_FAILED", "ProductPack format extension validation failed.", {
      issues: verdict || [],
    });
  }
  const known = readVersion(format.version) ?? readVersion(PRODUCTPACK_VERSION)!;
  const isNewer = declared.minor > known.minor;
  return { legacy: false, schema, version, warnings: isNewer ? ["PRODUCTPACK_NEWER_MINOR_VERSION"] : [] };
}

function requireAppVersion(manifest: UnknownRecord): void {
  const minimumAppVersion = firstText(recordOrEmpty(manifest.compatibility).plivoraMinVersion);
  if (!minimumAppVersion) return;
  const minimum = readVersion(minimumAppVersion);
  if (!minimum) {
    throw refusePackage("PRODUCTPACK_MIN_VERSION_INVALID", "ProductPack minimum Plivora version is invalid.", {
      minimumAppVersion,
    });
  }
  const own = readVersion(PLIVORA_PRODUCTPACK_APP_VERSION)!;
  const difference = own.major - minimum.major || own.minor - minimum.minor || own.patch - minimum.patch;
  if (difference < 0) {
    throw refusePackage("PRODUCTPACK_APP_VERSION_TOO_OLD", "This ProductPack requires a newer Plivora version.", {
      appVersion: PLIVORA_PRODUCTPACK_APP_VERSION,
      minimumAppVersion,
    });
  }
}

/** What follows the numbers doesn't count: "0.1.0-beta.1" is as good as "0.1.0". */
function readVersion(text: string | null): { major: number; minor: number; patch: number } | null {
  const [, major, minor, patch = 0] = /^(\d+)\.(\d+)(?:\.(\d+))?(?:[-+].*)?$/.exec(text ?? "") ?? [];
  return major === undefined ? null : { major: Number(major), minor: Number(minor), patch: Number(patch) };
}
