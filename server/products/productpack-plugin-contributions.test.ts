/*
 * Applies plug-in manifests to the shared registry and observes the result through the channel
 * list, the format lookup and the readiness check. Every manifest goes through one helper that
 * also schedules its removal, so that tests don't see each other's channels. The cases cover
 * inheritance over several levels, manifests that are refused as a whole, and chains of bases that
 * turn out broken only when a product is checked.
 */
import { expect, onTestFinished, test } from "vitest";
import { normalizeProductPackProperties } from "../../common/product/product-record.ts";
import {
  applyProductPackPluginContributions,
  clearProductPackPluginContributions,
} from "./productpack-plugin-contributions.ts";
import { getProductPackFormat, listProductPackChannels } from "./productpack-registry.ts";
import { validateProductPackForPlatform } from "./readiness/channel-readiness.ts";
import type { ReadinessContext } from "./readiness/readiness-context.ts";

function apply(productPack: object, { id = "shops", permissions = ["productpack:extend"] } = {}) {
  // Scheduled before applying, so the clean-up also runs when the manifest is refused and the call
  // below throws.
  onTestFinished(() => void clearProductPackPluginContributions(id));
  const manifest = { id, version: "2.0.0", permissions, contributes: { productPack } };
  return applyProductPackPluginContributions({ id, manifest });
}

/**
 * The product is normalized first, as the check expects a full record. Whatever a test passes as
 * context replaces the empty defaults.
 */
const check = (platform: string, product: object, context: Partial<ReadinessContext> = {}) =>
  validateProductPackForPlatform(platform, normalizeProductPackProperties(product), {
    assetId: "lamp",
    files: [],
    linkedAssets: [],
    ...context,
  });
const registered = () => listProductPackChannels().map(({ id }) => id);

test("a channel of a plug-in finds what its base finds, and then its own", () => {
  // The odd values are deliberate: a weight of 0, one of 250, a negative one and an unknown
  // severity all have to be accepted without spoiling the score.
  const rules = [
    { field: "attributes.0", severity: "warning", label: "Parts", weight: 0 },
    { field: "logistics.weightG", severity: "any", weight: 250 },
    { field: "attributes", severity: "suggestion", message: "Tell more", weight: -5 },
  ];
  // The first id is listed as "myshop", trimmed and in lower case, and "Etsy" finds its base
  // despite the capital. "constructor.name" exists on every plain object by inheritance, so it is
  // reported as missing only if the lookup keeps to a record's own fields.
  const channels = [
    { id: " MyShop ", label: "My shop", extends: "Etsy", requiredFields: ["brand", "constructor.name"], rules },
    { id: "outlet", extends: "myshop", requiredFields: ["title"] },
  ];
  expect(apply({ channels, formats: [{ schema: "com.shops.pack" }] })).toEqual({ channels: 2, formats: 1 });
  expect(listProductPackChannels().at(-2)).toEqual({
    id: "myshop",
    label: "My shop",
    owner: "shops",
    version: "2.0.0",
  });
  // The manifest gives no major versions, so the format gets [1]; its version is the plug-in's.
  expect(getProductPackFormat("com.shops.pack")).toMatchObject({ majorVersions: [1], version: "2.0.0" });

  const product = { title: "Lamp", description: "Bright", price: 1, tags: "a,b,c", logistics: { weightG: 0 } };
  const [base, own] = [check("etsy", product), check("myshop", product)];
  expect(own).toMatchObject({ platform: "myshop", status: "blocked", readiness: base.readiness - 23 });
  // The base's errors come first, so cutting off that many leaves the channel's own. There are
  // exactly two, so the logistics weight of 0 adds no error.
  expect(own.errors.slice(base.errors.length)).toMatchObject([
    { field: "brand", message: "Add brand", severity: "required", target: { kind: "field", field: "brand" } },
    { field: "constructor.name" },
  ]);
  expect(own.warnings.at(-1)).toMatchObject({ label: "Parts" });
  expect(own.suggestions.at(-1)).toMatchObject({ message: "Tell more" });
  // The outlet demands only a title, which the lamp has. Equal counts therefore show that it
  // inherits from myshop, and through it from etsy.
  expect(check("outlet", product)).toMatchObject({ platform: "outlet", issueCounts: own.issueCounts });

  const [errors, offset] = [own.issueCounts.error, base.issueCounts.error];
  // The limit shortens the lists, while the counts still cover all findings.
  expect(check("myshop", product, { issueLimitPerLevel: 1 })).toMatchObject({ issueCounts: { error: errors } });
  // Skipping as many errors as the base has makes the channel's first own error, brand, the only
  // one on this page. A window on errors leaves the warnings empty.
  const lastPage = check("myshop", product, { issueWindow: { level: "error", offset, limit: 1 } });
  expect([lastPage.errors, lastPage.warnings]).toMatchObject([[{ field: "brand" }], []]);
});

const rule = { field: "brand" };
/**
 * The optional last element replaces the plug-in's id or permissions. A channel without "extends"
 * builds on generic, which is why the bare id "generic" is refused as its own base. In the row
 * with a format the channel itself is fine, and the format alone brings down the manifest.
 */
const invalid: [what: string, productPack: object, message: string, plugin?: object][] = [
  ["of the program's own name", { channels: [{ id: "shopify" }] }, "already registered"],
  ["that builds on itself", { channels: [{ id: "generic" }] }, "must differ"],
  ["with a bad field", { channels: [{ id: "new", requiredFields: ["a b"] }] }, 'Invalid ProductPack field rule "a b".'],
  ["with 65 rules", { channels: [{ id: "new", rules: Array(65).fill(rule) }] }, "too many rules"],
  ["among 33", { channels: Array(33).fill({ id: "new" }) }, "declares too many ProductPack extensions."],
  [
    "beside a format of no version",
    { channels: [{ id: "new" }], formats: [{ schema: "x", majorVersions: [] }] },
    "major",
  ],
  ["without permission", { channels: [{ id: "new" }] }, "must declare productpack:extend.", { permissions: [] }],
  ["of a plug-in that nobody could remove", { channels: [{ id: "new" }] }, "under this name", { id: "core" }],
];
for (const [what, productPack, message, plugin] of invalid) {
  test(`a channel ${what} is refused with all that its plug-in had`, () => {
    const before = registered();
    // This valid manifest has the same default id as the refused one, so the older channel has to
    // disappear with the refusal.
    apply({ channels: [{ id: "older" }] });
    const code = "PRODUCTPACK_PLUGIN_CONTRIBUTION_INVALID";
    expect(() => apply(productPack, plugin)).toThrow(
      expect.objectContaining({ code, message: expect.stringContaining(message) }),
    );
    // Rows with plug-in settings of their own skip this: under the id "core", for instance, the
    // older channel belongs to another plug-in.
    if (!plugin) expect(registered()).toEqual(before);
  });
}

test("a channel whose base is gone, or that leads back to itself, fails when it is asked", () => {
  // Accepted although "second" doesn't exist yet, because bases are looked up only when a product
  // is checked.
  apply({ channels: [{ id: "first", extends: "second" }] });
  // A separate id allows "second" to be withdrawn below while "first" stays registered.
  apply({ channels: [{ id: "second", extends: "first" }] }, { id: "others" });
  expect(() => check("first", {})).toThrow('"second" builds on itself');
  // The scheduled clean-up clears "others" once more after the test, so clearing has to put up
  // with a plug-in that has nothing left.
  clearProductPackPluginContributions("others");
  expect(() => check("first", {})).toThrow('ProductPack base channel "second" is unavailable.');
});
