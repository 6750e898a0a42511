import type { Database } from "better-sqlite3";
import { groupBy } from "../group-by.ts";

interface SeriesMember {
  id: string;
  name: string;
  collectionId: string | null;
}

interface Series {
  seriesName: string;
  models: SeriesMember[];
}

const MAX_SERIES = 20;
const SHORTEST_KEY = 3;

/** What stands before the number of a part. In Latin letters it is a word of its own: "Lamp 1" has none. */
const MARKER = "(?:(?<![a-z])(?:part|vol|piece|pt|p|no)|[#章第号])";
const NUMBERED_PART = new RegExp(`[\\s_-]+${MARKER}[\\s_-]*\\d+`, "gi");
const PART_AT_THE_END = new RegExp(`[\\s_-]*${MARKER}[\\s_-]*\\d+\\s*$`, "i");

export function findSeries(db: Database): Series[] {
  const assets = db
    .prepare<[], SeriesMember>("SELECT id, name, collectionId FROM models WHERE deleted = 0 ORDER BY rowid")
    .all();
  return detectSeries(assets);
}

/** Groups assets whose names only differ in the number of the part. Equal names alone are duplicates, no series. */
function detectSeries(assets: readonly SeriesMember[]): Series[] {
  const countNames = (models: SeriesMember[]) => new Set(models.map(({ name }) => name.trim().toLowerCase())).size;
  return [...groupBy(assets, ({ name }) => seriesKey(name))]
    .filter(([key, models]) => key.length >= SHORTEST_KEY && countNames(models) > 1)
    .slice(0, MAX_SERIES)
    .map(([key, models]) => ({ seriesName: models[0]!.name.replace(PART_AT_THE_END, "").trim() || key, models }));
}

function seriesKey(name: string): string {
  return name
    .toLowerCase()
    .replace(NUMBERED_PART, "")
    .replace(/\s*\d+\s*$/, "")
    .replace(/[^a-z0-9_\u4e00-\u9fa5]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
}
