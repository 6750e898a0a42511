import type { Database } from "better-sqlite3";
import { float32ToBuf } from "../../ai/vectors.ts";
import { type AgentMemory, IS_UNEXPIRED } from "./memory-store.ts";

/** A memory that fits a question. */
export type RetrievedMemory = Pick<AgentMemory, "id" | "type" | "content" | "importance"> &
  Partial<Pick<AgentMemory, "lastAccessedAt">> & { distance?: number; score?: number };

/** What counts how much for the order of memories that are close in meaning. */
interface MemoryWeights {
  cosine: number;
  recency: number;
  importance: number;
}

type NearMemory = RetrievedMemory & { distance: number | null; hours: number };

const USUAL_WEIGHTS: MemoryWeights = { cosine: 0.6, recency: 0.3, importance: 0.1 };
const WEIGHTS_SCOPE = "weights:";
const FUSION_CONSTANT = 60;

/** The memories that share the words of a question, the best first. Words under three letters don't count. */
export function ftsSearch(db: Database, question: string, limit: number): RetrievedMemory[] {
  const words = question.match(/[\p{L}\p{N}]+/gu);
  if (!words) return [];
  try {
    return db
      .prepare<[string, number], RetrievedMemory>(`
        SELECT id, type, agent_memories.content, importance, lastAccessedAt
        FROM memories_fts JOIN agent_memories ON id = memory_id
        WHERE memories_fts MATCH ? AND state = 'active' AND ${IS_UNEXPIRED}
        ORDER BY rank
        LIMIT ?
      `)
      .all(words.map((word) => `"${word}"`).join(" "), limit);
  } catch {
    return []; // this SQLite may lack the index
  }
}

/** The memories of a type that are close in meaning, the best first; without vectors, the most important ones. */
export function vecSearch(db: Database, vector: Float32Array, k: number, type: string): RetrievedMemory[] {
  try {
    const near = db
      .prepare<[Buffer, number, string], NearMemory>(`
        WITH nearest AS MATERIALIZED (
          SELECT memory_id, distance FROM memories_vec
          WHERE embedding MATCH ? AND k = ? AND memory_id IN (
            -- one id without a vector among them, and nothing would be found
            SELECT memory_id FROM memories_vec CROSS JOIN agent_memories ON id = memory_id
            WHERE type = ? AND state = 'active' AND ${IS_UNEXPIRED}
          )
        )
        SELECT id, type, content, importance, lastAccessedAt, distance,
          (julianday('now') - julianday(lastAccessedAt)) * 24 AS hours
        FROM nearest JOIN agent_memories ON id = memory_id
        ORDER BY distance
      `)
      .all(float32ToBuf(vector), 2 * k, type);
    const weights = getMemoryWeights(db);
    return near
      .map(({ hours, ...memory }) => ({ ...memory, score: scoreOf(memory, hours, weights) }))
      .sort((one, other) => other.score - one.score)
      .slice(0, k);
  } catch {
    return fallbackByType(db, k, type);
  }
}

export function fallbackRecent(db: Database, k: number): RetrievedMemory[] {
  return mostImportant(db, k, "");
}

/** Joins what was found by meaning and by words: a memory that stands high in both lists comes first. */
export function fuse(
  byMeaning: readonly RetrievedMemory[],
  byWords: readonly RetrievedMemory[],
  k: number,
): RetrievedMemory[] {
  const found = new Map<string, { memory: RetrievedMemory; score: number }>();
  for (const [memories, weight] of [[byMeaning, 0.6] as const, [byWords, 0.4] as const]) {
    memories.forEach((memory, place) => {
      const entry = found.get(memory.id) ?? { memory, score: 0 };
      entry.score += weight / (FUSION_CONSTANT + place + 1);
      found.set(memory.id, entry);
    });
  }
  return [...found.values()]
    .sort((one, other) => other.score - one.score)
    .slice(0, k)
    .map(({ memory }) => memory);
}

function fallbackByType(db: Database, k: number, type: string): RetrievedMemory[] {
  return mostImportant(db, k, type);
}

function mostImportant(db: Database, k: number, type: string): RetrievedMemory[] {
  return db
    .prepare<{ k: number; type: string }, RetrievedMemory>(`
      SELECT id, type, content, importance FROM agent_memories
      WHERE state = 'active' AND :type IN ('', type)
      ORDER BY importance DESC, lastAccessedAt DESC
      LIMIT :k
    `)
    .all({ k, type });
}

function scoreOf({ distance, importance }: Omit<NearMemory, "hours">, hours: number, weights: MemoryWeights): number {
  const similarity = Math.max(0, 1 - (distance ?? 1));
  const recency = Math.exp(-0.05 * hours);
  return weights.cosine * similarity + weights.recency * recency + weights.importance * (importance ?? 0.5);
}

/** The user's own weights stand among the autonomy rules, as "weights:0.6,0.3,0.1". Each change of them adds a rule. */
function getMemoryWeights(db: Database): MemoryWeights {
  const scope = db
    .prepare<[], string>(`
      SELECT scope FROM user_autonomy_settings
      WHERE tool_pattern = '__memory_weights__'
      ORDER BY updated_at DESC, rowid DESC
    `)
    .pluck()
    .get();
  if (!scope?.startsWith(WEIGHTS_SCOPE)) return USUAL_WEIGHTS;
  const [cosine = Number.NaN, recency = Number.NaN, importance = Number.NaN] = scope
    .slice(WEIGHTS_SCOPE.length)
    .split(",")
    .map(Number);
  return [cosine, recency, importance].some(Number.isNaN) ? USUAL_WEIGHTS : { cosine, recency, importance };
}
