import type { Database, Statement } from "better-sqlite3";
import { deleteStoredValue, readStoredValue, readStoredValues, storeValue } from "./plugin-storage.ts";

/** One step of the program that SQLite makes of a statement. */
interface Step {
  opcode: string;
  p1: number;
  p2: number;
  p3: number;
}

const CORE_PREFIXES = [
  "models",
  "collections",
  "model_",
  "audit_log",
  "events",
  "agent_memory",
  "job_queue",
  "schema_migrations",
  "app_log",
];

/** Everything else could change the connection, already by being looked at. */
const ALLOWED_STATEMENTS = /^\s*(SELECT|INSERT|REPLACE|UPDATE|DELETE|WITH)\b/i;

/**
 * The library's database as one plug-in may use it: tables of its own, and its share of the stored values. It is for
 * server code that acts for a plug-in. (The page loads this module too, so it imports nothing of Node.)
 */
export class PluginDB {
  readonly #db: Database;
  readonly #pluginId: string;
  /** Other plug-ins can have the same one: "a-b" and "a_b" do. */
  readonly #prefix: string;

  constructor(db: Database, pluginId: string) {
    if (!db) throw new Error("PluginDB requires a SQLite db handle");
    if (!/^[A-Za-z0-9_-]{1,64}$/.test(pluginId)) throw new Error(`Invalid pluginId: ${pluginId}`);
    this.#db = db;
    this.#pluginId = pluginId;
    this.#prefix = `qv_plugin_${pluginId.replace(/[^A-Za-z0-9]/g, "_")}_`;
  }

  /** `columns` is what stands between the parentheses: "name TEXT, size INTEGER". */
  createTable(shortName: string, columns: string): this {
    const name = this.#fullName(shortName);
    // Whatever ends the definition early leaves the last parenthesis over, also behind the beginning of a comment.
    const definition = `(/* of plug-in ${this.#pluginId} */ ${columns}\n/**/)`;
    this.#db
      .transaction(() => {
        this.#db.prepare(`CREATE TABLE IF NOT EXISTS "${name}" ${definition}`).run();
        const own = this.#ownTables();
        if (!own.includes(name)) throw new Error(`Table name is taken by another plugin: ${shortName}`);
        const parents = this.#db.prepare<[string], string>('SELECT "table" FROM pragma_foreign_key_list(?)').pluck();
        // They would keep the rows there from being deleted.
        const foreign = parents.all(name).find((parent) => !own.includes(parent));
        if (foreign) throw new Error(`Table refers to a table of others: ${foreign}`);
      })
      .immediate();
    return this;
  }

  dropTable(shortName: string): this {
    const name = this.#fullName(shortName);
    if (this.#ownTables().includes(name)) this.#db.prepare(`DROP TABLE "${name}"`).run();
    return this;
  }

  listTables(): string[] {
    return this.#ownTables().map((name) => name.slice(this.#prefix.length));
  }

  /** In statements, the word THIS stands for the table. */
  query(shortName: string, sql: string, params: readonly unknown[] = []): unknown[] {
    return this.#prepare(shortName, sql, params).all(...params);
  }

  get(shortName: string, sql: string, params: readonly unknown[] = []): unknown {
    return this.#prepare(shortName, sql, params).get(...params);
  }

  run(shortName: string, sql: string, params: readonly unknown[] = []) {
    return this.#prepare(shortName, sql, params).run(...params);
  }

  transaction<Result>(change: () => Result): Result {
    return this.#db.transaction(() => change()).immediate();
  }

  async kv(key: string): Promise<unknown> {
    return readStoredValue(this.#db, this.#pluginId, key);
  }

  kvSet(key: string, value: unknown, expiresAt?: string): void {
    storeValue(this.#db, this.#pluginId, key, value, expiresAt);
  }

  kvDelete(key: string): void {
    deleteStoredValue(this.#db, this.#pluginId, key);
  }

  kvAll(): Record<string, unknown> {
    return readStoredValues(this.#db, this.#pluginId, { onlyCurrent: true });
  }

  #fullName(shortName: string): string {
    if (!/^[A-Za-z_][A-Za-z0-9_]{0,60}$/.test(shortName)) throw new Error(`Invalid table name: ${shortName}`);
    if (CORE_PREFIXES.some((prefix) => shortName.startsWith(prefix))) {
      throw new Error(`Table name conflicts with core prefix: ${shortName}`);
    }
    return this.#prefix + shortName;
  }

  /** A table tells in its own definition whose it is. Older ones don't, and go by their names alone. */
  #ownTables(): string[] {
    return this.#db
      .prepare<[string, string], { name: string; sql: string }>(`
        SELECT name, sql FROM sqlite_schema
        WHERE type = 'table' AND substr(name, 1, length(?)) = ?
        ORDER BY name
      `)
      .all(this.#prefix, this.#prefix)
      .filter(({ sql }) => (/\(\/\* of plug-in (\S+) \*\//.exec(sql)?.[1] ?? this.#pluginId) === this.#pluginId)
      .map(({ name }) => name);
  }

  #prepare(shortName: string, sql: string, params: readonly unknown[]): Statement<unknown[]> {
    const statement = sql.replace(/\bTHIS\b/g, `"${this.#fullName(shortName)}"`);
    if (!ALLOWED_STATEMENTS.test(statement)) throw new Error("Statement is not allowed in plugin tables.");
    const steps = this.#db.prepare<unknown[], Step>(`EXPLAIN ${statement}`).all(...params);
    const isOwn = this.#ownPages(/sqlite_sequence/i.test(statement));
    if (!steps.every(isOwn)) throw new Error("Statement refers to tables of others.");
    return this.#db.prepare(statement);
  }

  /** Answers a test of the steps of a statement: a table or an index is opened by the number of its first page. */
  #ownPages(namesSequences: boolean): (step: Step) => boolean {
    const tables = JSON.stringify(this.#ownTables());
    // Numbering rows by itself, a table makes use of the list of the last numbers, which it may not do in words.
    const pages = this.#db
      .prepare<[string, number], number>(`
        SELECT rootpage FROM sqlite_schema
        WHERE tbl_name IN (SELECT value FROM json_each(?)) OR (name = 'sqlite_sequence' AND ?)
      `)
      .pluck()
      .all(tables, Number(!namesSequences));
    return ({ opcode, p1, p2, p3 }) => {
      if (/^(OpenRead|OpenWrite|ReopenIdx)$/.test(opcode)) return p3 === 0 && pages.includes(p2);
      if (opcode === "Clear") return p2 === 0 && pages.includes(p1);
      return opcode !== "VOpen" && opcode !== "VUpdate";
    };
  }
}
