import {
  anything,
  type Check,
  exactRecord,
  isPlainRecord,
  nameIsOneOf,
  oneOf,
  reasonOf,
  suchThat,
  text,
  type UnknownRecord,
} from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { copyPlain, newCount } from "../../../common/plain-copy.ts";
import { canonicalAddress } from "../../../common/web-address.ts";

/** What somebody has read of a product in a shop, before it becomes one of ours. Only its frame is fixed. */
export interface RawProduct {
  readonly rawVersion: typeof RAW_VERSION;
  /** The product's page. */
  readonly sourceUrl: string;
  readonly sourcePlatform: string;
  readonly site: Readonly<UnknownRecord>;
  readonly fields: Readonly<UnknownRecord>;
  readonly media: readonly unknown[];
  readonly attachments: readonly unknown[];
  /** Where each field comes from. */
  readonly fieldSources: Readonly<UnknownRecord>;
  readonly warnings: readonly unknown[];
  readonly evidence: Readonly<UnknownRecord>;
}

const RAW_VERSION = "0.1.0";
const LIMITS = Object.freeze({
  maxDepth: 16,
  maxNodes: 10_000,
  maxObjectKeys: 256,
  maxArrayItems: 1_000,
  maxStringBytes: 262_144,
  maxSourceUrlBytes: 4_096,
  maxSourcePlatformBytes: 64,
});
/** Collectors see logins and connections; none of it may get into the library. */
const isForbidden = nameIsOneOf(`
  proto prototype constructor credential credentials token apikey accesstoken refreshtoken authorization password secret
  clientsecret privatekey bearer proxy proxyauthorization endpoint header headers cookie cookies session policy provider
  providerid model capability sdk transport
`);

const webPage = canonicalAddress("http:", "https:");
const record = suchThat(anything as Check<UnknownRecord>, isPlainRecord);
const list = suchThat(anything as Check<unknown[]>, Array.isArray);
const FRAME: { [Member in keyof RawProduct]: Check<RawProduct[Member]> } = {
  rawVersion: oneOf(RAW_VERSION),
  sourceUrl: (value) => webPage(text({ maxBytes: LIMITS.maxSourceUrlBytes })(value)),
  sourcePlatform: text({ pattern: /^[a-z0-9][a-z0-9._-]{0,63}$/ }),
  site: record,
  fields: record,
  media: list,
  attachments: list,
  fieldSources: record,
  warnings: list,
  evidence: record,
};
const readFrame = exactRecord<RawProduct>(FRAME);

const failures = fixedFailures("raw_product_contract", {
  invalid: "Raw product is invalid.",
  forbidden: "Raw product contains forbidden data.",
});

/** The gate through which everything collected enters. */
export function createRawProductContract() {
  return Object.freeze({ normalize, metadata });
}

const COPY_RULES = {
  maxDepth: LIMITS.maxDepth,
  maxValues: LIMITS.maxNodes,
  maxMembers: LIMITS.maxObjectKeys,
  maxItems: LIMITS.maxArrayItems,
  maxTextBytes: LIMITS.maxStringBytes,
  isForbidden,
};

/** A frozen copy that shares nothing with what was given. */
function normalize(candidate: unknown): RawProduct {
  const count = newCount();
  return orFail(
    (cause) => failures[reasonOf(cause)](),
    () => {
      const members = Object.entries(readFrame(candidate));
      const copies = members.map(([name, value]) => [
        name,
        typeof value === "string" ? value : copyPlain(value, COPY_RULES, count),
      ]);
      return Object.freeze(Object.fromEntries(copies));
    },
  );
}

function metadata() {
  return Object.freeze({ version: RAW_VERSION, topLevelFields: Object.freeze(Object.keys(FRAME)), limits: LIMITS });
}
