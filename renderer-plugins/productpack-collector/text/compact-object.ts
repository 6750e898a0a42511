import { isEmptyValue } from "../readers/reader-result.ts";
import { isRecord } from "./decoded-data.ts";

/** Leaves out the members that say nothing, within records, too. */
export function compactObject<Value extends object>(record: Value): Value {
  const members = Object.entries(record).map(([name, value]) => [name, isRecord(value) ? compactObject(value) : value]);
  return Object.fromEntries(members.filter(([, value]) => !isEmptyValue(value)));
}
