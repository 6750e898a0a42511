import type { ListingTools, ProductFacts, Translation } from "./listing-tools.ts";

/** What a seller wants a text for. The facts are passed on to the add-on as they are. */
interface CopyRequest extends Omit<ProductFacts, "name"> {
  name?: string;
  /** The name before the seller changed it. */
  originalName?: string;
  useTranslation: boolean;
  useLLM: unknown;
}

/** The title and the description of a listing, with the name that they use. */
export async function writeCopy(tools: ListingTools, request: CopyRequest) {
  const { name, originalName, useTranslation, useLLM, ...facts } = request;
  const { displayName, translation } = await chooseName(tools, request);
  return { ...composeTexts(tools, { ...facts, name: displayName }), displayName, translation };
}

export function composeTexts(tools: ListingTools, facts: ProductFacts): { title: string; description: string } {
  const { sku, name, material, weight } = facts;
  return {
    title: tools.generateTitle({ sku, name, material, weight }),
    description: tools.generateDescription(facts),
  };
}

async function chooseName(tools: ListingTools, { name = "", originalName, useTranslation, useLLM }: CopyRequest) {
  const source = originalName || name;
  if (!useTranslation || !source) return { displayName: name, translation: null };
  const translation: Translation = await tools.translateAsync(source, { useLLM });
  const chinese = translation.chinese ?? "";
  // A name that the seller has changed stays; a translation only replaces the model's own.
  return { displayName: source === name ? chinese || name : name || chinese, translation };
}
