import type { Database } from "better-sqlite3";
import { type ModelPatch, normalizeModelPatch } from "../../../common/asset-contracts.ts";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { listOf, textOf } from "../../../common/product/loose-values.ts";

/** Types of arguments, in the words of JSON schema. */
export const TEXT = { type: "string" };
export const NUMBER = { type: "number" };
export const BOOLEAN = { type: "boolean" };
export const LIST = { type: "array" };
export const TEXTS = { type: "array", items: TEXT };
export const RECORD = { type: "object" };
export const oneOf = (values: readonly string[]) => ({ ...TEXT, enum: values });

/** The JSON schema of a tool's arguments. */
export function schemaOf(properties: Readonly<Record<string, object>>, required: readonly string[] = []): object {
  return { type: "object", properties, ...(required.length > 0 && { required }) };
}

/** A list of texts, for which one text may stand alone. */
export function textsOf(value: unknown): string[] {
  const list = typeof value === "string" ? [value] : listOf(value);
  return list.map(textOf).filter(Boolean);
}

/** What a call writes into an asset. A single tag may come as a text: taken for no list, it would clear all tags. */
export function patchOf(args: UnknownRecord): ModelPatch {
  return normalizeModelPatch(typeof args.tags === "string" ? { ...args, tags: textsOf(args.tags) } : args);
}

/** Assistants like to give a project's name, which would take the asset out of its project and put it into none. */
export function requireCollection(db: Database, { collectionId }: ModelPatch): void {
  if (!collectionId || db.prepare("SELECT 1 FROM collections WHERE id = ?").get(collectionId)) return;
  throw new Failure(400, `No collection has the id "${collectionId}". The tool list_collections tells the ids.`);
}

/** The whole number that a value begins with, when it is 1 or more. */
export function countOf(value: unknown, { usual, most }: { usual: number; most: number }): number {
  const count = Number.parseInt(String(value), 10);
  return count >= 1 ? Math.min(count, most) : usual;
}
