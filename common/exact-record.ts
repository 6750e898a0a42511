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
