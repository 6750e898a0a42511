export type UnknownRecord = Record<string, unknown>;

/** True for an object literal or a parsed JSON object; lists, dates and class instances are no plain records. */
export function isPlainRecord(value: unknown): value is UnknownRecord {
  if (typeof value !== "object" || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** The value that the record itself stores under a name; inherited and computed members count as absent. */
export function ownField(record: UnknownRecord, name: string): unknown {
  return Object.getOwnPropertyDescriptor(record, name)?.value;
}

/** The value when it is a plain record, else an empty one: for members that may be missing. */
export function recordOrEmpty(value: unknown): UnknownRecord {
  return isPlainRecord(value) ? value : {};
}

/** The value when it is a text, else an empty one. */
export function textOrEmpty(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** The texts of a list; none for anything that is no list. */
export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
}

/**
 * Answers a value in its checked form, or throws a `RefusedValue`. Put together, checks are the table of a record:
 * `exactRecord({ productId: text({ minLength: 1 }), images: listOf(text()) })`.
 */
export type Check<Checked> = (value: unknown) => Checked;

export type Checks<Members> = { readonly [Name in keyof Members]: Check<Members[Name]> };

const encoder = new TextEncoder();

/** Says nothing of the value, so that it can go anywhere; whoever checks makes a failure of their own of it. */
export class RefusedValue extends Error {
  /** "forbidden" for what nobody may ever send, such as a member by its very name. */
  readonly reason: "invalid" | "forbidden";

  constructor(reason: RefusedValue["reason"] = "invalid") {
    super(`The value is ${reason}.`);
    this.reason = reason;
  }
}

/** Why a check failed. Whatever a value does to a check, such as throwing, is no better than a wrong form. */
export function reasonOf(failure: unknown): RefusedValue["reason"] {
  return failure instanceof RefusedValue ? failure.reason : "invalid";
}

/**
 * A record with all of the `required` members, any of the `optional` ones, and no other. One that only holds undefined
 * counts as missing. The answer is a frozen copy.
 */
export function exactRecord<Members extends object, Optional extends object = object>(
  required: Checks<Members>,
  optional = {} as Checks<Optional>,
  isForbidden = (_name: string) => false,
): Check<Readonly<Members & Partial<Optional>>> {
  const checks = new Map(Object.entries<Check<unknown>>({ ...required, ...optional }));
  return (value) => {
    const members = plainRecord(value);
    const others = Object.keys(members).filter((name) => !checks.has(name));
    if (others.length > 0) throw new RefusedValue(others.some(isForbidden) ? "forbidden" : "invalid");
    const isMissing = (name: string) => members[name] === undefined;
    if (Object.keys(required).some(isMissing)) throw new RefusedValue();
    const present = [...checks].filter(([name]) => !isMissing(name));
    const checked = Object.fromEntries(present.map(([name, check]) => [name, check(members[name])]));
    return Object.freeze(checked as Members & Partial<Optional>);
  };
}

/** A record with whatever members it stores; a computed or hidden one is refused. The answer is a copy. */
export function plainRecord(value: unknown): UnknownRecord {
  if (!isPlainRecord(value)) throw new RefusedValue();
  return Object.fromEntries(Reflect.ownKeys(value).map((name) => [name, storedValue(value, name)]));
}

/** A list without gaps and without members beside its items. The answer is a copy. */
export function plainList(value: unknown, maxItems = Number.POSITIVE_INFINITY): unknown[] {
  if (!Array.isArray(value) || Object.getPrototypeOf(value) !== Array.prototype) throw new RefusedValue();
  const { length } = value;
  if (length > maxItems || Reflect.ownKeys(value).length !== length + 1) throw new RefusedValue();
  return Array.from({ length }, (_, index) => storedValue(value, String(index)));
}

export function listOf<Item>(check: Check<Item>, maxItems?: number): Check<readonly Item[]> {
  return (value) => Object.freeze(plainList(value, maxItems).map((item) => check(item)));
}

/** Lengths count UTF-16 units, `maxBytes` those of UTF-8. */
export function text({
  minLength = 0,
  maxLength = Number.POSITIVE_INFINITY,
  maxBytes = Number.POSITIVE_INFINITY,
  pattern = /^/,
} = {}): Check<string> {
  return (value) => {
    const fits = typeof value === "string" && value.length >= minLength && value.length <= maxLength;
    if (!fits || !pattern.test(value)) throw new RefusedValue();
    if (maxBytes < Number.POSITIVE_INFINITY && byteLength(value) > maxBytes) throw new RefusedValue();
    return value;
  };
}

/** How long a text is in UTF-8. */
export function byteLength(text: string): number {
  return encoder.encode(text).length;
}

export function finiteNumber(min: number, max = Number.MAX_VALUE): Check<number> {
  return (value) => {
    if (typeof value !== "number" || !(value >= min && value <= max)) throw new RefusedValue();
    return value;
  };
}

export function wholeNumber(min: number, max: number): Check<number> {
  return (value) => {
    if (!Number.isInteger(value) || (value as number) < min || (value as number) > max) throw new RefusedValue();
    return value as number;
  };
}

export function oneOf<const Value>(...values: readonly Value[]): Check<Value> {
  return (value) => {
    if (!values.includes(value as Value)) throw new RefusedValue();
    return value as Value;
  };
}

/** The value as it is: for what is checked elsewhere. */
export const anything: Check<unknown> = (value) => value;

export function orNull<Checked>(check: Check<Checked>): Check<Checked | null> {
  return (value) => (value === null ? null : check(value));
}

/** What passes the check, provided that more is true of it: `suchThat(listOf(text()), areDistinct)`. */
export function suchThat<Checked>(check: Check<Checked>, isTrue: (checked: Checked) => boolean): Check<Checked> {
  return (value) => {
    const checked = check(value);
    if (!isTrue(checked)) throw new RefusedValue();
    return checked;
  };
}

export function areDistinct(items: readonly unknown[]): boolean {
  return new Set(items).size === items.length;
}

/** A function. With `plain`, one that isn't declared `async` or as a generator. */
export function operation<Call extends (...given: never[]) => unknown>({ plain = false } = {}): Check<Call> {
  return (value) => {
    if (typeof value !== "function") throw new RefusedValue();
    if (plain && Object.getPrototypeOf(value) !== Function.prototype) throw new RefusedValue();
    return value as Call;
  };
}

/** Refuses who lacks one of these operations. Whatever else it has doesn't matter. */
export function requireOperations<Name extends string>(owner: { [name in Name]?: unknown }, ...names: Name[]): void {
  if (!names.every((name) => typeof owner?.[name] === "function")) throw new RefusedValue();
}

/**
 * Tells whether a name is one of the words, however it is written: the word "apikey" finds `apiKey`, `API_KEY` and
 * `api-key`. The words stand in one text, with blanks or line breaks between them.
 */
export function nameIsOneOf(words: string): (name: string) => boolean {
  const known = new Set(words.trim().split(/\s+/));
  return (name) => known.has(name.toLowerCase().replace(/[^a-z0-9]/g, ""));
}

function storedValue(holder: object, name: string | symbol): unknown {
  const member = Object.getOwnPropertyDescriptor(holder, name);
  if (typeof name === "symbol" || !member?.enumerable || !("value" in member)) throw new RefusedValue();
  return member.value;
}
