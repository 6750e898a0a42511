import { byteLength, isPlainRecord, plainList, plainRecord, RefusedValue } from "./exact-record.ts";

/** What may be copied. A limit that is left out doesn't hold. */
export interface CopyRules {
  /** How deep a value may lie; the copied one itself lies at depth 0. */
  maxDepth: number;
  /** Counts everything that is met: records and lists, their members and items. */
  maxValues?: number;
  /** Of one record. */
  maxMembers?: number;
  /** Of one list. */
  maxItems?: number;
  /** Of one text. */
  maxTextBytes?: number;
  /** Of all texts together, without the names of members. */
  maxAllTextBytes?: number;
  isForbidden?: (name: string) => boolean;
  /** Whether a record or list may occur more than once; the copy then holds it more than once. */
  allowsRepeats?: boolean;
}

const UNLIMITED = {
  maxValues: Number.POSITIVE_INFINITY,
  maxMembers: Number.POSITIVE_INFINITY,
  maxItems: Number.POSITIVE_INFINITY,
  maxTextBytes: Number.POSITIVE_INFINITY,
  maxAllTextBytes: Number.POSITIVE_INFINITY,
  isForbidden: () => false,
  allowsRepeats: false,
} satisfies Partial<CopyRules>;

/** What has been copied so far, for copies that are held to the limits together. */
export interface CopyCount {
  values: number;
  textBytes: number;
  /** The records and lists. */
  met: Set<object>;
}

/** Copies that are counted apart but may share no parts are given the same `met`. */
export function newCount(met = new Set<object>()): CopyCount {
  return { values: 0, textBytes: 0, met };
}

/** A frozen deep copy of plain data: null, booleans, finite numbers, texts, lists and records. Anything else is refused. */
export function copyPlain(value: unknown, rules: CopyRules, count = newCount()): unknown {
  const limits: Required<CopyRules> = { ...UNLIMITED, ...rules };
  return copy(value, 0);

  function copy(value: unknown, depth: number): unknown {
    count.values++;
    if (count.values > limits.maxValues || depth > limits.maxDepth) throw new RefusedValue();
    if (value === null || typeof value === "boolean" || Number.isFinite(value)) return value;
    if (typeof value === "string") return countedText(value);
    if (typeof value !== "object" || (count.met.has(value) && !limits.allowsRepeats)) throw new RefusedValue();
    count.met.add(value);
    return Object.freeze(isPlainRecord(value) ? copyRecord(value, depth) : copyList(value, depth));
  }

  function copyRecord(record: object, depth: number): object {
    const members = Object.entries(plainRecord(record));
    if (members.length > limits.maxMembers) throw new RefusedValue();
    return Object.fromEntries(
      members.map(([name, value]) => {
        if (limits.isForbidden(name)) throw new RefusedValue("forbidden");
        return [name, copy(value, depth + 1)];
      }),
    );
  }

  function copyList(list: object, depth: number): unknown[] {
    return plainList(list, limits.maxItems).map((item) => copy(item, depth + 1));
  }

  function countedText(text: string): string {
    const bytes = byteLength(text);
    count.textBytes += bytes;
    if (bytes > limits.maxTextBytes || count.textBytes > limits.maxAllTextBytes) throw new RefusedValue();
    return text;
  }
}
