import type { Database } from "better-sqlite3";
import { isPlainRecord, type UnknownRecord } from "../../../common/exact-record.ts";
import { numberOf, textOf } from "../../../common/product/loose-values.ts";
import { jsonInReply } from "../../ai/json-in-reply.ts";
import type { CallLLM } from "../../ai/llm.ts";
import { askLibrary } from "../../assets/library-questions.ts";
import { type AssetRecord, tryParse } from "../../db/asset-record.ts";
import { countOf, textsOf } from "../tools/tool-arguments.ts";

const INSTRUCTIONS = `You are a search query parser for a 3D model library. Convert the user's natural language query into a JSON search object.
Return ONLY valid JSON, no explanation.
Available fields:
- q: string (keywords to search in name/tags/notes)
- tags: string[] (specific tags to filter by)
- source: "makerworld"|"printables"|"thingiverse"|"local"|null
- rating: number (minimum rating 1-5)
- sort: "recent"|"name"|"rating"
- limit: number (default 20, max 100)

Examples:
"find high quality dragon models" → {"q":"dragon","rating":4,"limit":20}
"show me all my makerworld downloads" → {"source":"makerworld","limit":50}
"buildings tagged architecture" → {"q":"building","tags":["architecture"],"limit":20}`;

/** Finds the assets that somebody describes in plain words. Answers also how the language model has understood them. */
export async function findDescribed(
  { db, callLLM }: { db: Database; callLLM: CallLLM },
  description: string,
): Promise<{ params: UnknownRecord; models: AssetRecord[] }> {
  const messages = [
    { role: "system", content: INSTRUCTIONS },
    { role: "user", content: description },
  ];
  const params = readParams(await callLLM(messages, { temperature: 0 })) ?? { q: description };
  if (params.sort === "recent") params.sort = "date";
  const { q, tags, source, rating, sort, limit } = params;
  const query = {
    q: textOf(q),
    tags: textsOf(tags).join(","),
    source: textOf(source),
    rating: Math.ceil(numberOf(rating) ?? 0) || undefined, // 0 would leave out the assets without one
    sort: textOf(sort),
  };
  const range = { limit: countOf(limit, { usual: 20, most: 100 }) };
  return { params, models: await askLibrary(db, "findModels", query, range) };
}

/** The parameters in a model's reply, which may have other words around them. */
function readParams(reply: string): UnknownRecord | undefined {
  const params = tryParse<unknown>(jsonInReply(reply, ["{", "}"]), null);
  return isPlainRecord(params) ? params : undefined;
}
