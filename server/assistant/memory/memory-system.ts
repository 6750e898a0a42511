/*
 * Records what the assistant did as episodes, has a model distil preferences from them, and finds
 * the memories that fit a question. The tables, promotion and deletion are left to MemoryStore;
 * this subclass decides what is written, and when. recordEpisode writes, prunes and then may queue
 * a distillation job, while distillPreferences does the distilling itself and stores its results
 * through the same write method as the episodes. Without an embedding model, or when it fails,
 * writing still works and questions are matched by words.
 */
import { isPlainRecord } from "../../../common/exact-record.ts";
import { listOf, textOf } from "../../../common/product/loose-values.ts";
import { jsonInReply } from "../../ai/json-in-reply.ts";
import { tryParse } from "../../db/asset-record.ts";
import { addJob, hasOpenJob } from "../../tasks/job-queue.ts";
import type { CallLLM } from "../../tasks/job-runs.ts";
import { buildPromptSection } from "./memory-prompt.ts";
import { fallbackRecent, ftsSearch, fuse, type RetrievedMemory, vecSearch } from "./memory-search.ts";
import { type AgentMemory, MemoryStore } from "./memory-store.ts";

interface Episode {
  action?: string;
  modelIds?: readonly string[];
  result?: { actionsCount?: number };
  actorMessage?: string;
  /** The user has asked for it to be remembered. */
  explicit?: boolean;
}

/**
 * Checked both before queueing a job and before calling the model, so a job is queued only at a
 * count that distilling accepts.
 */
const DISTILL_MIN_EPISODES = 10;
const MOST_DISTILLED = 200;
const DISTILLATION = "distill_memory";
const MAX_QUOTED_LENGTH = 80;

/**
 * readPreferences relies on the three keys named here. The listed scopes are only a request to the
 * model: another text is stored as it comes.
 */
const DISTILL_INSTRUCTIONS = [
  "从以下用户操作历史中，提炼3-5条用户偏好规律。",
  '格式：JSON数组，每条：{"preference":"...", "confidence":0.0-1.0, "scope":"global|3d_model|document|video|audio"}',
  "只输出JSON数组，不加任何解释。",
].join("\n");

/** Turns what the assistant does into memories, and memories into what it is told with the next request. */
export class AgentMemorySystem extends MemoryStore {
  buildPromptSection = buildPromptSection;

  /** Remembers what was done for a request, and now and then has the model learn from it. */
  async recordEpisode(episode: Episode): Promise<void> {
    const { action, modelIds = [], result, explicit = false } = episode;
    // A repeat is counted on the known memory, whose contentRaw stays that of the first sighting.
    await this.write({
      type: "episode",
      content: this.describeEpisode(episode),
      contentRaw: JSON.stringify({ action, modelIds, result }),
      importance: explicit ? 0.7 : 0.4,
      explicit,
    });
    this.pruneOld();
    this.maybeDistill();
  }

  /** Has the model find out from the latest episodes what the user prefers; answers how many preferences it wrote. */
  async distillPreferences(callLLM: CallLLM): Promise<number> {
    const episodes = this.db
      .prepare<[number], Pick<AgentMemory, "id" | "content">>(`
        SELECT id, content FROM agent_memories
        WHERE type = 'episode'
        ORDER BY createdAt DESC, rowid DESC
        LIMIT ?
      `)
      .all(MOST_DISTILLED);
    if (episodes.length < DISTILL_MIN_EPISODES) return 0;
    const messages = [
      { role: "system", content: DISTILL_INSTRUCTIONS },
      { role: "user", content: episodes.map(({ content }) => content).join("\n") },
    ];
    const reply = await callLLM(messages, { temperature: 0.2, maxTokens: 600 });

    const contentRaw = JSON.stringify({
      sourceEpisodeIds: episodes.map(({ id }) => id),
      sourcePoolSize: episodes.length,
    });
    let written = 0;
    // A preference learned again with the same text and scope within 48 hours adds a sighting to
    // the known row, which is how a candidate can become active. Such repeats count in the answer,
    // too.
    for (const { content, scope, confidence } of readPreferences(reply)) {
      await this.write({ type: "preference", scope, content, importance: confidence, contentRaw });
      written++;
    }
    return written;
  }

  /** The memories that fit a question. Being found keeps them fresh. */
  async retrieveRelevant(question: string, k = 6): Promise<RetrievedMemory[]> {
    const { db } = this;
    const byWords = ftsSearch(db, question, 2 * k);
    const vector = await this.embedQuestion(question);
    const found = vector ? fuse(this.findByMeaning(vector, k), byWords, k) : byWords.slice(0, k);
    // The fallback is only for questions without a vector. With one, an empty result stays empty.
    const memories = found.length > 0 || vector ? found : fallbackRecent(db, k);
    this.touch(memories);
    return memories;
  }

  /** Preferences say more than single episodes, so they get more places. */
  private findByMeaning(vector: Float32Array, k: number): RetrievedMemory[] {
    // For k = 6 that is ceil(3.6) = 4 preferences and 2 episodes; for k = 1 the only place goes to
    // a preference.
    const preferences = Math.ceil(k * 0.6);
    return [
      ...vecSearch(this.db, vector, preferences, "preference"),
      ...vecSearch(this.db, vector, k - preferences, "episode"),
    ];
  }

  private async embedQuestion(question: string): Promise<Float32Array | undefined> {
    const model = this.embCfgFn();
    if (!model) return undefined;
    try {
      // The await matters: with a bare return, a rejected promise would get past this catch and
      // fail the whole retrieval.
      return await this.getEmbedding(question, { endpoint: model.modelUrl, model: model.modelName });
    } catch {
      return undefined; // the words of the question are left
    }
  }

  /**
   * The new lastAccessedAt also counts in pruneOld, which among equally important memories drops
   * the longest unused first.
   */
  private touch(memories: readonly RetrievedMemory[]): void {
    const touchOne = this.db.prepare(`
      UPDATE agent_memories SET accessCount = accessCount + 1, lastAccessedAt = datetime('now')
      WHERE id = ?
    `);
    this.db.transaction(() => memories.forEach(({ id }) => void touchOne.run(id))).immediate();
  }

  /**
   * The text doubles as the episode's identity, since writeRow recognises repeats by type, scope
   * and content; other wording makes another memory. Empty, false, zero or undefined parts are
   * left out.
   */
  private describeEpisode({ action, modelIds = [], result, actorMessage }: Episode): string {
    const { actionsCount } = result ?? {};
    const parts = [
      actorMessage && `用户说："${actorMessage.slice(0, MAX_QUOTED_LENGTH)}"`,
      action && `执行了：${action}`,
      modelIds.length === 1 && this.describeAsset(modelIds[0]!),
      modelIds.length > 1 && `批量操作 ${modelIds.length} 个资产`,
      actionsCount && `成功 ${actionsCount} 项`,
    ];
    return `${parts.filter(Boolean).join("，")}。`;
  }

  private describeAsset(id: string): string {
    const asset = this.db
      .prepare<[string], { name: string; assetType: string | null }>("SELECT name, assetType FROM models WHERE id = ?")
      .get(id);
    return asset ? `对象：${asset.name}（${asset.assetType || "资产"}）` : "";
  }

  /**
   * By now the episode is stored, so trouble with the queue must not make recordEpisode fail.
   */
  private maybeDistill(): void {
    try {
      const episodes = this.db.prepare("SELECT COUNT(*) FROM agent_memories WHERE type = 'episode'").pluck().get();
      if ((episodes as number) < DISTILL_MIN_EPISODES || hasOpenJob(this.db, DISTILLATION)) return;
      addJob(this.db, { type: DISTILLATION, payload: {} });
    } catch {
      // The next episode tries again.
    }
  }
}

/** The preferences in a model's reply, which may have other words around them. */
function readPreferences(reply: string): { content: string; scope: string; confidence: number }[] {
  const list = listOf(tryParse<unknown>(jsonInReply(reply, ["[", "]"]), null));
  return list.filter(isPlainRecord).flatMap(({ preference, confidence, scope }) => {
    const content = textOf(preference);
    // Confidence becomes the importance and is held between 0 and 1, so 1.7 turns into 1 and -0.5
    // into 0. An entry without a text or a numeric confidence is dropped, and the others still
    // count.
    if (!content || typeof confidence !== "number") return [];
    return { content, scope: textOf(scope) || "global", confidence: Math.min(Math.max(confidence, 0), 1) };
  });
}
