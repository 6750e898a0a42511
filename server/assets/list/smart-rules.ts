import { tryParse } from "../../db/asset-record.ts";
import { HAS_FILE_ROW } from "./model-filter-query.ts";

/** A condition of a smart collection. */
interface SmartRule {
  field: string;
  op: string;
  value: string;
}

const RATING_OPERATORS: Record<string, string> = { gte: ">=", lte: "<=", eq: "=" };
const DATE_OPERATORS: Record<string, string> = { addedAfter: ">=", addedBefore: "<=" };

/** Adds the conditions of a smart collection's stored rules; a rule that fits none of the forms adds nothing. */
export function appendSmartRules(conds: string[], params: unknown[], storedRules: string | null): void {
  for (const rule of tryParse<SmartRule[]>(storedRules, [])) {
    const condition = smartCondition(rule);
    if (!condition) continue;
    const [text, ...values] = condition;
    conds.push(text);
    params.push(...values);
  }
}

function smartCondition({ field, op, value }: SmartRule): [text: string, ...values: unknown[]] | null {
  if (field === "tag" && (op === "has" || op === "eq")) return ["models.tags LIKE ?", containsTag(value)];
  if (field === "tag" && op === "not") return ["models.tags NOT LIKE ?", containsTag(value)];
  if (field === "source") return ["models.source = ?", value];
  if (field === "rating" && Object.hasOwn(RATING_OPERATORS, op)) {
    return [`models.rating ${RATING_OPERATORS[op]} ?`, Number(value)];
  }
  if (Object.hasOwn(DATE_OPERATORS, field)) {
    const date = new Date(value);
    return Number.isNaN(date.getTime()) ? null : [`models.addedAt ${DATE_OPERATORS[field]} ?`, date.toISOString()];
  }
  if (field === "hasFiles" && value === "true") return [HAS_FILE_ROW];
  if (field === "hasFiles" && value === "false") return [`NOT ${HAS_FILE_ROW}`];
  return null;
}

/** Tags are searched in their JSON text, where a tag such as 5" stands with its quotation mark escaped. */
function containsTag(tag: string): string {
  return `%${JSON.stringify(String(tag))}%`;
}
