/*
 * Enters the program's own channels in the registry and works out how ready a product is for one
 * channel or for all registered ones. Both exported functions go through the registry, so channels
 * of plug-ins are asked in the same way as these. For its own channels, `evaluatePlatform` reads
 * the picture roles once, runs the channel's rules and then the variant checks, and gathers score
 * and issues in one pass. The general channel must stay registered, since unknown names fall back
 * on it.
 */
import type { ProductPackRecord } from "../../../common/product/product-record.ts";
import type { ChannelReadiness, ReadinessIssue, ReadinessTarget } from "../../../common/product/readiness.ts";
import { getProductPackChannel, listProductPackChannels, registerProductPackChannel } from "../productpack-registry.ts";
import { CORE_CHANNEL_RULES, type ReadinessRule } from "./channel-rules.ts";
import { createIssueLists } from "./issue-lists.ts";
import { readPictureRoles } from "./picture-roles.ts";
import type { ReadinessContext } from "./readiness-context.ts";
import { checkVariants } from "./variant-rules.ts";

// Runs when the module is loaded, so importing it is enough to take these names. The order of the
// table becomes the order of the registry's list.
for (const [id, rules] of Object.entries(CORE_CHANNEL_RULES)) {
  registerProductPackChannel(id, (product, context) => evaluatePlatform(id, product, context, rules));
}

/** How complete a product is for one channel. One that nobody knows is answered by the general rules, and says so. */
export function validateProductPackForPlatform(
  platform: string,
  product: ProductPackRecord,
  context: ReadinessContext,
): ChannelReadiness {
  // The registry cleans the name itself. It is done here for the answer, where " MyStore " is
  // reported as "mystore".
  const requestedPlatform = platform.trim().toLowerCase();
  const channel = getProductPackChannel(requestedPlatform);
  if (channel) return channel.validate(product, context);
  return {
    ...getProductPackChannel("generic")!.validate(product, context),
    requestedPlatform,
    validationPlatform: "generic",
    fallback: true,
    fallbackReason: "unknown_channel",
  };
}

export function validateProductPackAll(product: ProductPackRecord, context: ReadinessContext): ChannelReadiness[] {
  // The list leaves the validators out, so each channel is fetched again by its id.
  return listProductPackChannels().map(({ id }) => getProductPackChannel(id)!.validate(product, context));
}

/** The share of the rules that a product passes, by their weight, and an issue for each other one. */
function evaluatePlatform(
  platform: string,
  product: ProductPackRecord,
  context: ReadinessContext,
  rules: readonly ReadinessRule[],
): ChannelReadiness {
  const pictureRoles = readPictureRoles(product, context);
  const issues = createIssueLists(context);
  let total = 0;
  let passed = 0;
  // The product's own rules go before those of the variants. The position of an issue decides
  // whether it falls into a requested window, so this order has to stay the same between calls.
  for (const rule of rules) note(rule, rule.test(product, pictureRoles), () => describeIssue(rule));
  for (const rule of checkVariants(product)) note(rule, rule.isPassed, rule.describe);
  // Without any weight the score is 100, where the division would give NaN. The status comes from
  // the issue counts and not from the score, so a tiny share that is rounded away still keeps a
  // product from being "ready".
  return {
    platform,
    readiness: total === 0 ? 100 : Math.round((passed / total) * 100),
    ...issues.finish(),
    imageCount: pictureRoles.length,
    checkedAt: new Date().toISOString(),
  };

  function note(
    { weight, severity }: Pick<ReadinessRule, "weight" | "severity">,
    isPassed: boolean,
    describe: () => ReadinessIssue,
  ): void {
    // The weight counts towards the total whether the rule is passed or not, and whether its issue
    // is kept or just counted.
    total += weight;
    if (isPassed) passed += weight;
    else issues.add(severity, describe);
  }
}

function describeIssue({ field, label, severity, message }: ReadinessRule): ReadinessIssue {
  return { field, label, severity, message, fixAction: field, target: targetOf(field) };
}

/** What some rules ask for is no field of its own. */
const TARGETS: Readonly<Record<string, ReadinessTarget>> = {
  main_image: { kind: "media", field: "main_image" },
  image_count: { kind: "media", field: "image_count" },
  logistics: { kind: "field", field: "weightG" },
  materials: { kind: "field", field: "attributes" },
  item_specifics: { kind: "field", field: "attributes" },
  condition: { kind: "field", field: "attributes" },
};

function targetOf(field: string): ReadinessTarget {
  // A field without an entry in the table leads to itself: "price" gives the field "price", while
  // "logistics" leads to "weightG".
  return TARGETS[field] ?? { kind: "field", field };
}
