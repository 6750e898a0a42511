import { expect, test } from "vitest";
import { registerProductPackFormat } from "../productpack-registry.ts";
import { validateProductPackCompatibility } from "./package-compatibility.ts";
import type { ProductPackContents } from "./package-contents.ts";

const SCHEMA = "com.plivora.productpack";

function check(
  manifest: ProductPackContents["manifest"],
  { assets = [], hasChecksums = true }: Partial<ProductPackContents> = {},
) {
  return validateProductPackCompatibility({ manifest, product: {}, checksums: {}, hasChecksums, assets });
}
const needing = (plivoraMinVersion: string) => ({
  schema: SCHEMA,
  version: "1.0.0",
  compatibility: { plivoraMinVersion },
});

const accepted: [manifest: ProductPackContents["manifest"], verdict: object][] = [
  [
    { schema: SCHEMA.toUpperCase(), version: "1.0" },
    { legacy: false, warnings: [] },
  ],
  [
    { schema: SCHEMA, version: "1.0.0+build" },
    { version: "1.0.0+build", warnings: [] },
  ],
  [{ schema: SCHEMA, version: "1.3.0" }, { warnings: ["PRODUCTPACK_NEWER_MINOR_VERSION"] }],
  [needing("0.1.0"), { warnings: [] }],
];
for (const [manifest, verdict] of accepted) {
  test(`${JSON.stringify(manifest)} is accepted`, () => expect(check(manifest)).toMatchObject(verdict));
}

test("a package from before there were versions needs nothing else", () => {
  const manifest = { compatibility: { plivoraMinVersion: "99.0.0" } };
  const verdict = { legacy: true, schema: null, version: null, warnings: ["PRODUCTPACK_LEGACY_UNVERIFIED"] };
  expect(check(manifest, { hasChecksums: false })).toEqual(verdict);
});

const refused: [manifest: ProductPackContents["manifest"], code: string, detail: object][] = [
  [{ version: "1.0.0" }, "PRODUCTPACK_SCHEMA_UNSUPPORTED", { supported: [SCHEMA], actual: null }],
  [{ schema: SCHEMA, version: "v1.0" }, "PRODUCTPACK_VERSION_INVALID", { actual: "v1.0" }],
  [{ schema: SCHEMA, version: "1" }, "PRODUCTPACK_VERSION_INVALID", {}],
  [{ schema: SCHEMA, version: "2.0.0" }, "PRODUCTPACK_VERSION_UNSUPPORTED", { supportedMajors: [1], actual: "2.0.0" }],
  [needing("0.2.0"), "PRODUCTPACK_APP_VERSION_TOO_OLD", { appVersion: "0.1.0-beta.1", minimumAppVersion: "0.2.0" }],
  [needing("latest"), "PRODUCTPACK_MIN_VERSION_INVALID", { minimumAppVersion: "latest" }],
];
for (const [manifest, code, detail] of refused) {
  test(`${JSON.stringify(manifest)} is refused`, () => {
    expect(() => check(manifest)).toThrow(expect.objectContaining({ code, detail: expect.objectContaining(detail) }));
  });
}

test("every file of a package needs a digest", () => {
  const manifest = { schema: SCHEMA, version: "1.0.0" };
  const assets = Array.from({ length: 150 }, (_, index) => ({ name: `assets/${index}`, bytes: 1, expectedSha256: "" }));
  const failure = (code: string, detail: object) => expect.objectContaining({ code, detail });
  expect(() => check(manifest, { hasChecksums: false })).toThrow(failure("PRODUCTPACK_CHECKSUMS_MISSING", {}));
  const missing = assets.slice(0, 100).map(({ name }) => name);
  expect(() => check(manifest, { assets })).toThrow(
    failure("PRODUCTPACK_CHECKSUMS_INCOMPLETE", { missing, missingCount: 150 }),
  );
});

test("a format can have rules of its own", () => {
  const remove = registerProductPackFormat("shop.pack", {
    validate: ({ manifest }) => (manifest.isGood ? [] : ["bad"]),
  });
  const manifest = { schema: "shop.pack", version: "1.0.0" };
  expect(check({ ...manifest, isGood: true })).toMatchObject({ schema: "shop.pack" });
  expect(() => check(manifest)).toThrow(
    expect.objectContaining({ code: "PRODUCTPACK_FORMAT_VALIDATION_FAILED", detail: { issues: ["bad"] } }),
  );
  remove();
});
