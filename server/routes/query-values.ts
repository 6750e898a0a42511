import type { Request } from "express";

/** A value of the query, when it was given once. */
export function queryText(query: Request["query"], name: string): string | undefined {
  const value = query[name];
  return typeof value === "string" ? value : undefined;
}

/** How many rows a caller gets: the number that its text begins with, within bounds. */
export function queryLimit(query: Request["query"], { usual, most }: { usual: number; most: number }): number {
  const wanted = Number.parseInt(String(query.limit), 10) || usual;
  return Math.min(Math.max(wanted, 1), most);
}
