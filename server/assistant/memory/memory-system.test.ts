/*
 * Takes the assistant's memory through its life, from recorded episodes to the text of the prompt,
 * on a test database with invented vectors and model replies. openMemory builds the system with a
 * few shortcuts; the tests then call its methods and read the results back. Where time, sessions
 * or an older form of a table matter, they change the rows by SQL first. The session id belongs to
 * the loaded module, so a second session exists only once a test overwrites lastSeenSession.
 */
import { expect, test, vi } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { loadSqliteVecExtension } from "../../db/vector-extension.ts";
import { AgentMemorySystem } from "./memory-system.ts";

/** A memory whose model knows these texts by their vectors; without any, it has no model. */
function openMemory(vectors?: Record<string, number[]>) {
  const db = openTestLibrary();
  // Has to come before start(): the constructor creates memories_vec, and where the extension is
  // missing it carries on without that table.
  if (vectors) loadSqliteVecExtension(db);
  const getEmbedding = async (text: string) => {
    // The first key contained in the text wins, so "sort the lamps" gets the vector of "lamp". A
    // text without a key throws, like a service that can't be reached.
    const known = Object.entries(vectors ?? {}).find(([words]) => text.includes(words));
    if (!known) throw new Error("out of reach");
    return Float32Array.from({ length: 768 }, (_, place) => known[1][place] ?? 0);
  };
  const embCfgFn = () => (vectors ? { modelUrl: "http://ollama", modelName: "words" } : undefined);
  // A further call sets up a second system on the same database and runs the table setup again, as
  // a restart would.
  const start = () => new AgentMemorySystem({ db, getEmbedding, embCfgFn });
  const memory = start();
  // Inserts a row without going through the store: the id is the content itself, the state is
  // active at once, and neither index learns of it.
  const note = (content: string, more = {}) =>
    db
      .prepare(`
        INSERT INTO agent_memories (id, type, content, importance, pinned, state, createdAt)
        VALUES (:content, :type, :content, :importance, :pinned, 'active', :createdAt)
      `)
      .run({ content, type: "preference", importance: 0.5, pinned: 0, createdAt: "2026-01-01 00:00:00", ...more });
  return {
    db,
    memory,
    start,
    note,
    all: () => memory.exportAll(),
    contents: () => memory.exportAll().map((m) => m.content),
  };
}

const textsOf = (memories: { content: string }[]) => memories.map(({ content }) => content);

test("an episode tells who said what, what was done and to what", async () => {
  const { db, memory, contents } = openMemory();
  addAsset(db, { id: "a", name: "Dragon", assetType: "3d_model" });
  const said = "记住我喜欢PLA";
  await memory.recordEpisode({ actorMessage: said, action: said, result: { actionsCount: 2 } });
  await memory.recordEpisode({ action: "rename", modelIds: ["a"] });
  // Several assets are only counted, not looked up, so "b" needn't exist. A count of 0 is falsy
  // and drops out of the sentence.
  await memory.recordEpisode({ action: "tidy", modelIds: ["a", "b"], result: { actionsCount: 0 } });
  await memory.recordEpisode({});
  expect(contents()).toEqual([
    '用户说："记住我喜欢PLA"，执行了：记住我喜欢PLA，成功 2 项。',
    "执行了：rename，对象：Dragon（3d_model）。",
    "执行了：tidy，批量操作 2 个资产。",
    "。",
  ]);
});

test("what is seen often, in more than one session, or wished for, is used", async () => {
  const { db, memory, all } = openMemory();
  const episode = { action: "print", actorMessage: "print" };
  await memory.recordEpisode(episode);
  await memory.recordEpisode(episode);
  expect(all()).toMatchObject([{ state: "candidate", observationCount: 2, sessionCount: 1 }]);
  // Makes the next sighting look like one from another session: sessionCount goes from 1 to 2 and
  // observationCount from 2 to 3, which together meet the conditions for promotion.
  db.exec("UPDATE agent_memories SET lastSeenSession = 'yesterday'");
  await memory.recordEpisode(episode);
  expect(all()).toMatchObject([{ state: "active", observationCount: 3, sessionCount: 2, isExplicit: 0 }]);

  await memory.recordEpisode({ action: "slice" });
  // The repeat lands on the known row, and the explicit wish activates it after two sightings;
  // importance becomes max(0.4, 0.7) = 0.7.
  await memory.recordEpisode({ action: "slice", explicit: true });
  expect(all()[1]).toMatchObject({ state: "active", importance: 0.7, isExplicit: 1 });

  // Repeats are recognised for 48 hours after createdAt. At 49 hours the known row no longer
  // matches, so the episode gets a new one: 2 + 1 = 3.
  db.exec("UPDATE agent_memories SET createdAt = datetime('now', '-49 hours')");
  await memory.recordEpisode(episode);
  expect(all()).toHaveLength(3);
});

test("a question finds memories by its words, whatever stands between them, and else the most important ones", async () => {
  const { db, memory, note } = openMemory();
  for (const content of ["Likes PETG for outdoor parts", "Prints dragons in green"]) {
    note(content);
    // Done by hand because note skips the word index. The memory noted below gets no entry and can
    // turn up only through the fallback.
    db.prepare("INSERT INTO memories_fts (memory_id, content) VALUES (?, ?)").run(content, content);
  }
  note("Never rename files", { importance: 0.9 });
  for (const [question, found] of [
    ["PETG, outdoor.", "Likes PETG for outdoor parts"],
    ['In "green"? (dragons!)', "Prints dragons in green"],
    ["...", "Never rename files"],
    ["unheard of", "Never rename files"],
  ] as const) {
    expect(textsOf(await memory.retrieveRelevant(question, 1)), question).toEqual([found]);
  }
  // Retrieval adds one to the count of what it returns: the first two were found once each, the
  // fallback answered twice.
  expect(memory.exportAll().map(({ accessCount }) => accessCount)).toEqual([1, 1, 2]);
});

test("a question finds memories by what they mean", async () => {
  const { db, memory } = openMemory({ lamp: [1, 0], print: [0, 1], light: [0.9, 0.1] });
  await memory.recordEpisode({ action: "print a dragon", explicit: true });
  await memory.recordEpisode({ action: "sort the lamps", explicit: true });
  // No key occurs in this text, so embedding fails and the memory is kept without a vector: three
  // memories, two vectors.
  await memory.recordEpisode({ action: "model out of reach", explicit: true });
  expect(db.prepare("SELECT count(*) FROM memories_vec").pluck().get()).toBe(2);
  db.exec(`
    UPDATE agent_memories SET importance = 1 WHERE content LIKE '%dragon%';
    INSERT INTO user_autonomy_settings (tool_pattern, scope, updated_at)
    VALUES ('__memory_weights__', 'weights:0,0,1', 1), ('__memory_weights__', 'weights:1,0,0', 2)
  `);
  // The question gets [0.9, 0.1], which points nearly the same way as lamp's [1, 0]; the dragon's
  // higher importance must not outweigh that.
  expect(textsOf(await memory.retrieveRelevant("bedside light", 3))).toEqual(["执行了：sort the lamps。"]);
  // "dragon" contains no key, so the question has no vector and is answered by words.
  expect(textsOf(await memory.retrieveRelevant("dragon", 3))).toEqual(["执行了：print a dragon。"]);
});

test("vectors of any length tell what is meant, also those from when their lengths counted", async () => {
  // Only direction should count: plastic has a cosine of about 0.97 with PETG and 0.26 with
  // tidied, though none of these vectors has length 1.
  const { db, memory, start } = openMemory({ PETG: [20, 0], tidied: [0, 20], plastic: [15, 4] });
  await memory.recordEpisode({ action: "printed in PETG", explicit: true });
  await memory.recordEpisode({ action: "tidied up", explicit: true });
  // Moves the vectors into a table declared without a distance metric, where vec0 measures by L2
  // and length matters. The copy in kept survives the drop and serves for comparison at the end.
  db.exec(`
    UPDATE agent_memories SET lastAccessedAt = '2026-01-01' WHERE content LIKE '%PETG%';
    CREATE TABLE kept AS SELECT * FROM memories_vec;
    DROP TABLE memories_vec;
    CREATE VIRTUAL TABLE memories_vec USING vec0(memory_id TEXT PRIMARY KEY, embedding float[768]);
    INSERT INTO memories_vec SELECT * FROM kept;
  `);
  // Both systems are constructed before the loop body runs: the first meets the old table, the
  // second what the first made of it. Retrieval sets lastAccessedAt to now, so each round puts it
  // back.
  for (const restarted of [start(), start()]) {
    expect(textsOf(await restarted.retrieveRelevant("Which plastic?", 3))).toEqual(["执行了：printed in PETG。"]);
    db.exec("UPDATE agent_memories SET lastAccessedAt = '2026-01-01' WHERE content LIKE '%PETG%'");
  }
  const vectors = "SELECT memory_id, embedding FROM memories_vec ORDER BY memory_id";
  // The stored bytes must come through unchanged; scaling the vectors to length 1 on the way would
  // fail here.
  expect(db.prepare(vectors).all()).toEqual(db.prepare(vectors.replace("memories_vec", "kept")).all());
});

test("what is deleted is gone from the indexes, too", async () => {
  const { db, memory, all } = openMemory({ secret: [1] });
  const indexed = () =>
    ["memories_fts", "memories_vec"].map((table) => db.prepare(`SELECT count(*) FROM ${table}`).pluck().get());
  await memory.recordEpisode({ action: "secret one" });
  await memory.recordEpisode({ action: "secret two" });
  const { id } = all()[0]!;
  expect(memory.deleteMemory(id)).toBe(true);
  expect(memory.deleteMemory(id)).toBe(false);
  expect(indexed()).toEqual([1, 1]);
  expect(memory.deleteAllMemories()).toBe(1);
  expect(indexed()).toEqual([0, 0]);
});

test("when there is too much, what matters least is forgotten, but nothing pinned", async () => {
  const { db, memory, note, contents } = openMemory();
  db.transaction(() => {
    for (let count = 0; count < 1998; count++) note(`memory ${count}`);
  })();
  note("unimportant", { importance: 0.1 });
  // With importance 0 it would be the first to go if it weren't pinned. It is row 2000, still
  // within the limit; the episode makes 2001, so one row goes, and 0.1 is lower than the episode's
  // 0.4.
  note("pinned", { importance: 0, pinned: 1 });
  await memory.recordEpisode({ action: "one more" });
  expect(contents()).toHaveLength(2000);
  expect(contents()).toContain("pinned");
  expect(contents()).not.toContain("unimportant");
});

test("another memory takes the place of one that is no longer true", async () => {
  const { memory, note, all } = openMemory();
  note("Likes PLA");
  // The replacement gets 0.1 more importance than the old memory unless told otherwise: 0.5 + 0.1
  // = 0.6.
  const id = await memory.contradictMemory("Likes PLA", "Likes PETG");
  expect(all().find((one) => one.id === id)).toMatchObject({ contradicts_id: "Likes PLA", importance: 0.6 });
  expect(memory.listMemories({ state: "superseded" })).toMatchObject({ total: 1, memories: [{ id: "Likes PLA" }] });
  // Only an active memory can be replaced. This one is superseded by now, so nothing is written.
  expect(await memory.contradictMemory("Likes PLA", "Likes ABS")).toBeUndefined();
});

test("ten episodes have the model learn from them, once at a time", async () => {
  const { db, memory } = openMemory();
  const countJobs = () => db.prepare("SELECT count(*) FROM job_queue WHERE type = 'distill_memory'").pluck().get();
  const callLLM = vi.fn(async () => {
    // One of the three is usable: 1.7 is cut to 1, "high" is no number, and the last has no
    // preference.
    const learned = [
      { preference: "Prefers PLA", confidence: 1.7, scope: "3d_model" },
      { preference: "Unsure", confidence: "high" },
      { confidence: 1 },
    ];
    return `Here you are:\n${JSON.stringify(learned)}`;
  });
  for (let count = 1; count <= 9; count++) await memory.recordEpisode({ action: `task ${count}` });
  expect(countJobs()).toBe(0);
  expect(await memory.distillPreferences(callLLM)).toBe(0);
  expect(callLLM).not.toHaveBeenCalled();

  // The tenth episode queues the job; nothing runs it here, so the next two find it open and add
  // none.
  for (let count = 10; count <= 12; count++) await memory.recordEpisode({ action: `task ${count}` });
  expect(countJobs()).toBe(1);
  expect(await memory.distillPreferences(callLLM)).toBe(1);
  expect(memory.listMemories({ state: "candidate", type: "preference" }).memories).toMatchObject([
    { content: "Prefers PLA", scope: "3d_model", importance: 1 },
  ]);
  callLLM.mockResolvedValueOnce("I can't say.");
  expect(await memory.distillPreferences(callLLM)).toBe(0);
});

test("the model is told of each kind of memory under its own heading", () => {
  const { memory } = openMemory();
  expect(memory.buildPromptSection([])).toBe("");
  memory.interceptActionAndSaveProfile({ scope: "global", key: "format", value: "3mf" });
  // The same scope and key share one row: the later value replaces the earlier, and hitCount rises
  // from 1 to 2.
  memory.interceptActionAndSaveProfile({ scope: "global", key: "format", value: "stl" });
  const memories = [
    { type: "episode", content: "printed" },
    { type: "preference", content: "likes PLA" },
  ];
  expect(memory.buildPromptSection(memories, memory.getStructuredProfiles(), [{ content: "be brief" }])).toBe(
    [
      "\n## 用户记忆上下文",
      "### 始终记住（用户置顶）\n- be brief",
      "### 操作偏好（直接拦截，高可信度）\n- format: stl（使用 2 次）",
      "### 蒸馏偏好（语义归纳）\n- likes PLA",
      "### 近期操作\n- printed\n",
    ].join("\n"),
  );
});
