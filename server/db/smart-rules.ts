import { tryParse } from "./asset-record.ts";

/** A condition of a smart collection. */
export interface SmartRule {
  field: string;
  op: string;
  value: string;
}

const RATING_OPERATORS: Record<string, string> = { gte: ">=", lte: "<=", eq: "=" };
const HAS_FILES = "EXISTS (SELECT 1 FROM model_files WHERE modelId = models.id)";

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
  if (field === "tag" && op === "has") return ["models.tags LIKE ?", `%"${value}"%`];
  if (field === "tag" && op === "not") return ["models.tags NOT LIKE ?", `%"${value}"%`];
  if (field === "source") return ["models.source = ?", value];
  if (field === "rating" && Object.hasOwn(RATING_OPERATORS, op)) {
    return [`models.rating ${RATING_OPERATORS[op]} ?`, Number(value)];
  }
  if (field === "addedAfter") return ["models.addedAt >= ?", new Date(value).toISOString()];
  if (field === "addedBefore") return ["models.addedAt <= ?", new Date(value).toISOString()];
  if (field === "hasFiles" && value === "true") return [HAS_FILES];
  if (field === "hasFiles" && value === "false") return [`NOT ${HAS_FILES}`];
  return null;
}
