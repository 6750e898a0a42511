import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { LanguageModel } from "../../ai/llm.ts";
import { float32ToBuf } from "../../ai/vectors.ts";
import { replaceVector } from "../../db/vector-extension.ts";
import { createMemoryTables, MEMORY_VECTORS } from "./memory-tables.ts";

/**
 * One thing that the assistant remembers. A "candidate" waits until it has been seen often enough; a "superseded" one was
 * replaced. Only "active" ones are used.
 */
export interface AgentMemory {
  id: string;
  /** "episode" for what was done once, "preference" for what was learned from it. */
  type: string;
  scope: string;
  content: string;
  /** Where it comes from, as JSON. */
  contentRaw: string | null;
  importance: number;
  accessCount: number;
  createdAt: string;
  lastAccessedAt: string;
  sourceEventId: string | null;
  expiresAt: string | null;
  /** The memory whose place it took. */
  contradicts_id: string | null;
  state: string;
  observationCount: number;
  sessionCount: number;
  lastSeenSession: string | null;
  isExplicit: number;
  pinned: number;
}

/** How the user likes something done. */
export interface StructuredProfile {
  preferenceKey: string;
  preferenceVal: string;
  hitCount: number;
}

interface NewMemory {
  type: string;
  scope?: string;
  content: string;
  importance?: number;
  contentRaw?: string | null;
  /** The user has asked for it to be remembered. */
  explicit?: boolean;
}

interface MemoryCollaborators {
  db: Database;
  getEmbedding: LanguageModel["getEmbedding"];
  /** The model that turns memories into vectors; undefined when they get none. Asked again each time. */
  embCfgFn: () => { modelUrl: string; modelName: string } | undefined;
}

const MEMORY_RETAIN_ROWS = 2000;
/** Each start of the program is a new session. */
const currentSession = randomUUID();

export const IS_UNEXPIRED = "(expiresAt IS NULL OR expiresAt > datetime('now'))";

/** Keeps what the assistant remembers. Only what writes a memory tells of a failure; everything else answers nothing. */
export class MemoryStore {
  protected readonly db: Database;
  protected readonly getEmbedding: MemoryCollaborators["getEmbedding"];
  protected readonly embCfgFn: MemoryCollaborators["embCfgFn"];

  constructor({ db, getEmbedding, embCfgFn }: MemoryCollaborators) {
    this.db = db;
    this.getEmbedding = getEmbedding;
    this.embCfgFn = embCfgFn;
    createMemoryTables(db);
  }

  /** Remembers something, or that it was seen again; answers the id of the memory. */
  protected async write(memory: NewMemory): Promise<string> {
    const { id, isNew } = this.writeRow(memory);
    if (isNew) await this.addVector(id, memory.content);
    return id;
  }

  /** Makes those memories active that were seen three times, in two sessions. */
  promoteMemoryCandidates(): void {
    const promoted = this.orElse(0, () => {
      const promote = this.db.prepare(`
        UPDATE agent_memories SET state = 'active'
        WHERE state = 'candidate' AND observationCount >= 3 AND sessionCount >= 2
      `);
      return promote.run().changes;
    });
    if (promoted > 0) console.log(`[Memory] Promoted ${promoted} candidate(s) to active`);
  }

  /** Puts another memory in the place of one that is no longer true; answers its id. */
  async contradictMemory(
    existingId: string,
    newContent: string,
    { scope, type, importance }: Partial<Pick<AgentMemory, "scope" | "type" | "importance">> = {},
  ): Promise<string | undefined> {
    const { db } = this;
    const replace = db.transaction(() => {
      const old = db
        .prepare<[string], AgentMemory>("SELECT * FROM agent_memories WHERE id = ? AND state = 'active'")
        .get(existingId);
      if (!old) return undefined;
      db.prepare("UPDATE agent_memories SET state = 'superseded' WHERE id = ?").run(existingId);
      const written = this.writeRow({
        type: type ?? old.type,
        scope: scope ?? old.scope,
        content: newContent,
        contentRaw: newContent,
        importance: importance ?? Math.min(old.importance + 0.1, 1),
      });
      db.prepare("UPDATE agent_memories SET contradicts_id = ? WHERE id = ?").run(existingId, written.id);
      return written;
    });
    const written = replace.immediate();
    if (written?.isNew) await this.addVector(written.id, newContent);
    return written?.id;
  }

  /** Notes how the user likes something done, and how often that was seen. */
  interceptActionAndSaveProfile({ scope, key, value }: { scope: string; key: string; value: unknown }): void {
    this.orElse(undefined, () => {
      this.db
        .prepare(`
          INSERT INTO user_structured_profiles (userId, contextScope, preferenceKey, preferenceVal)
          VALUES ('default', ?, ?, ?)
          ON CONFLICT (userId, contextScope, preferenceKey) DO UPDATE SET
            hitCount = hitCount + 1,
            preferenceVal = excluded.preferenceVal,
            lastUpdatedAt = datetime('now')
        `)
        .run(scope, key, String(value));
    });
  }

  getStructuredProfiles(scope = "global", limit = 10): StructuredProfile[] {
    return this.orElse([], () =>
      this.db
        .prepare<[string, number], StructuredProfile>(`
          SELECT preferenceKey, preferenceVal, hitCount FROM user_structured_profiles
          WHERE contextScope = ?
          ORDER BY hitCount DESC
          LIMIT ?
        `)
        .all(scope, limit),
    );
  }

  /** What the user has pinned. */
  getCoreMemories(limit = 8): Pick<AgentMemory, "id" | "type" | "content" | "importance">[] {
    return this.orElse([], () =>
      this.db
        .prepare<[number], AgentMemory>(`
          SELECT id, type, content, importance FROM agent_memories
          WHERE pinned = 1 AND state = 'active' AND ${IS_UNEXPIRED}
          ORDER BY importance DESC, lastAccessedAt DESC
          LIMIT ?
        `)
        .all(limit),
    );
  }

  /** Answers whether there is such a memory. */
  setPinned(id: string, pinned: boolean): boolean {
    const pin = () => this.db.prepare("UPDATE agent_memories SET pinned = ? WHERE id = ?").run(Number(pinned), id);
    return this.orElse(false, () => pin().changes > 0);
  }

  /** One page of the memories in a state, and how many there are. */
  listMemories({ state = "active", type = "", limit = 20, offset = 0 } = {}) {
    const params = { state, type, limit, offset };
    return this.orElse({ memories: [], total: 0 }, () => {
      const matching = "FROM agent_memories WHERE state = :state AND :type IN ('', type)";
      const memories = this.db
        .prepare<object, AgentMemory>(`
          SELECT id, type, scope, content, importance, isExplicit, pinned, createdAt, lastAccessedAt ${matching}
          ORDER BY lastAccessedAt DESC
          LIMIT :limit OFFSET :offset
        `)
        .all(params);
      return { memories, total: this.db.prepare<object, number>(`SELECT COUNT(*) ${matching}`).pluck().get(params)! };
    });
  }

  /** Answers whether there was such a memory. */
  deleteMemory(id: string): boolean {
    return this.orElse(false, () => this.forget("id = ?", id) > 0);
  }

  /** Answers how many there were. Whoever wants everything forgotten has to know when it wasn't. */
  deleteAllMemories(): number {
    return this.forget("1");
  }

  exportAll(): AgentMemory[] {
    return this.orElse([], () =>
      this.db.prepare<[], AgentMemory>("SELECT * FROM agent_memories ORDER BY createdAt, rowid").all(),
    );
  }

  /** Forgets what matters least when there is too much of it, but nothing that the user has pinned. */
  protected pruneOld(): void {
    const count = this.db.prepare<[], number>("SELECT COUNT(*) FROM agent_memories").pluck().get()!;
    if (count <= MEMORY_RETAIN_ROWS) return;
    const leastImportant = `
      SELECT id FROM agent_memories
      WHERE pinned = 0
      ORDER BY importance, lastAccessedAt
      LIMIT ?
    `;
    this.forget(`id IN (${leastImportant})`, count - MEMORY_RETAIN_ROWS);
  }

  private writeRow({
    type,
    scope = "global",
    content,
    importance = 0.5,
    contentRaw = null,
    explicit = false,
  }: NewMemory): { id: string; isNew: boolean } {
    const { db } = this;
    const values = { type, scope, content, importance, contentRaw, isExplicit: Number(explicit), currentSession };
    const writeIt = db.transaction(() => {
      const known = db
        .prepare<object, string>(`
          SELECT id FROM agent_memories
          WHERE type = :type AND scope = :scope AND content = :content AND createdAt > datetime('now', '-48 hours')
        `)
        .pluck()
        .get(values);
      if (known) {
        db.prepare(`
          UPDATE agent_memories SET
            observationCount = observationCount + 1,
            sessionCount = sessionCount + (lastSeenSession IS NOT :currentSession),
            lastSeenSession = :currentSession,
            lastAccessedAt = datetime('now'),
            importance = max(importance, :importance),
            isExplicit = max(isExplicit, :isExplicit),
            state = iif(:isExplicit, 'active', state)
          WHERE id = :id
        `).run({ ...values, id: known });
        this.promoteMemoryCandidates();
        return { id: known, isNew: false };
      }
      const id = randomUUID();
      db.prepare(`
        INSERT INTO agent_memories (id, type, scope, content, contentRaw, importance, state, lastSeenSession, isExplicit)
        VALUES (
          :id, :type, :scope, :content, :contentRaw, :importance, iif(:isExplicit, 'active', 'candidate'),
          :currentSession, :isExplicit
        )
      `).run({ ...values, id });
      this.orElse(undefined, () => {
        db.prepare("INSERT INTO memories_fts (memory_id, content) VALUES (?, ?)").run(id, content);
      });
      return { id, isNew: true };
    });
    return writeIt.immediate();
  }

  /** Without a vector, a memory is still found by its words. */
  private async addVector(id: string, content: string): Promise<void> {
    const model = this.embCfgFn();
    if (!model) return;
    try {
      const vector = await this.getEmbedding(content, { endpoint: model.modelUrl, model: model.modelName });
      replaceVector(this.db, MEMORY_VECTORS, id, float32ToBuf(vector));
    } catch {
      // The service may be out of reach.
    }
  }

  /** Deletes memories, and what the indexes know of them. */
  private forget(condition: string, ...params: unknown[]): number {
    const { db } = this;
    const forgetThem = db.transaction(() => {
      const count = db.prepare(`DELETE FROM agent_memories WHERE ${condition}`).run(...params).changes;
      for (const index of ["memories_fts", "memories_vec"]) {
        this.orElse(undefined, () => {
          db.prepare(`DELETE FROM ${index} WHERE memory_id NOT IN (SELECT id FROM agent_memories)`).run();
        });
      }
      return count;
    });
    return forgetThem.immediate();
  }

  private orElse<Answer>(otherwise: Answer, work: () => Answer): Answer {
    try {
      return work();
    } catch {
      return otherwise; // the assistant works without its memory, too
    }
  }
}
