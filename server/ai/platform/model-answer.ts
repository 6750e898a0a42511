import {
  type Check,
  exactRecord,
  isPlainRecord,
  RefusedValue,
  text,
  wholeNumber,
} from "../../../common/exact-record.ts";
import { PROVIDER_ID } from "./provider-registry.ts";

/** What a provider says that an answer has cost. */
export interface ModelUsage {
  inputTokens?: number;
  outputTokens?: number;
  totalTokens?: number;
}

const tokens = wholeNumber(0, Number.MAX_SAFE_INTEGER);
const trimmedModel = text({ pattern: /^[A-Za-z0-9][A-Za-z0-9._:/-]{0,127}$/ });

export const providerId: Check<string> = text({ pattern: PROVIDER_ID });
export const modelId: Check<string> = (value) => trimmedModel(typeof value === "string" ? value.trim() : value);
export const modelUsage = exactRecord<object, ModelUsage>(
  {},
  { inputTokens: tokens, outputTokens: tokens, totalTokens: tokens },
);

/** The counts among all that a provider says of an answer's cost. */
export const readUsage: Check<Readonly<ModelUsage>> = (value) => {
  if (!isPlainRecord(value)) throw new RefusedValue();
  const { inputTokens, outputTokens, totalTokens } = value;
  return modelUsage({ inputTokens, outputTokens, totalTokens });
};
