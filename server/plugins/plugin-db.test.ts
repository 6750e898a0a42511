import { expect, test } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import { PluginDB } from "./plugin-db.ts";

function openTables() {
  const db = openTestLibrary();
  const tables = new PluginDB(db, "seo-optimizer").createTable(
    "keywords",
    "id INTEGER PRIMARY KEY AUTOINCREMENT, word TEXT UNIQUE",
  );
  tables.run("keywords", "INSERT INTO THIS (word) VALUES (?), (?)", ["vase", "dragon"]);
  return { db, tables };
}

test("a plug-in works with tables of its own", () => {
  const { db, tables } = openTables();
  expect(db.prepare("SELECT count(*) FROM qv_plugin_seo_optimizer_keywords").pluck().get()).toBe(2);
  tables
    .createTable("uses", 'keyword INTEGER REFERENCES "qv_plugin_seo_optimizer_keywords"(id), n INT')
    .createTable("a", "b");
  expect(tables.dropTable("a").dropTable("never").listTables()).toEqual(["keywords", "uses"]);
  expect(tables.get("keywords", "SELECT word FROM THIS WHERE id = ?", [2])).toEqual({ word: "dragon" });
  expect(tables.query("keywords", "WITH w AS (SELECT word FROM THIS) SELECT count(*) AS n FROM w")).toEqual([{ n: 2 }]);
  const failing = () =>
    tables.transaction(() => {
      expect(tables.run("keywords", "DELETE FROM THIS").changes).toBe(2);
      throw new Error("no");
    });
  expect(failing).toThrow("no");
  expect(tables.query("keywords", "SELECT * FROM THIS")).toHaveLength(2);
});

const foreign = [
  "SELECT * FROM models",
  "SELECT count(*) FROM models",
  "SELECT 1 WHERE EXISTS (SELECT * FROM models)",
  "INSERT INTO THIS (word) SELECT name FROM models",
  "DELETE FROM models",
  "UPDATE sqlite_sequence SET seq = 0",
  "SELECT * FROM sqlite_schema",
  "SELECT * FROM models_fts",
  "SELECT * FROM pragma_table_info('models')",
  "PRAGMA foreign_keys = OFF",
  "/**/ PRAGMA foreign_keys = OFF",
  "DROP TABLE THIS",
  "ATTACH 'a.db' AS a",
  "SELECT 1; DELETE FROM models",
];
test.each(foreign)("a plug-in's statement can't do anything else: %s", (sql) => {
  const { db, tables } = openTables();
  expect(() => tables.query("keywords", sql)).toThrow(/tables of others|not allowed|more than one statement/);
  expect(db.pragma("foreign_keys", { simple: true })).toBe(1);
});

test("the definition of a table holds its columns and nothing more", () => {
  const { db, tables } = openTables();
  const definitions = {
    "a); DROP TABLE models; --": "more than one statement",
    "a); /*": "more than one statement",
    "a) WITHOUT ROWID --": "syntax error",
    "a TEXT REFERENCES models(id)": "Table refers to a table of others: models",
  };
  for (const [columns, message] of Object.entries(definitions)) {
    expect(() => tables.createTable("more", columns)).toThrow(message);
  }
  expect([tables.listTables(), db.prepare("SELECT count(*) FROM models").pluck().get()]).toEqual([["keywords"], 0]);
});

test("plug-ins whose names make the same prefix keep their tables apart", () => {
  const { db, tables } = openTables();
  const other = new PluginDB(db, "seo_optimizer").createTable("mine", "a");
  expect(() => tables.createTable("mine", "a")).toThrow("Table name is taken by another plugin: mine");
  expect(() => tables.query("mine", "SELECT * FROM THIS")).toThrow("Statement refers to tables of others.");
  expect([tables.dropTable("mine").listTables(), other.listTables()]).toEqual([["keywords"], ["mine"]]);
});

test("names are held to their rules", () => {
  const { db, tables } = openTables();
  expect(() => new PluginDB(db, "a.b")).toThrow("Invalid pluginId: a.b");
  for (const name of ["models", "models_extra", "events2"]) {
    expect(() => tables.createTable(name, "a")).toThrow(`Table name conflicts with core prefix: ${name}`);
  }
  for (const name of ["1a", "a-b", "a".repeat(62)]) {
    expect(() => tables.createTable(name, "a")).toThrow(`Invalid table name: ${name}`);
  }
  expect(tables.createTable("my_models", "a").createTable("a".repeat(61), "a").listTables()).toHaveLength(3);
});

test("stored values are the plug-in's own, and expired ones are left out of the list alone", async () => {
  const { db, tables } = openTables();
  tables.kvSet("kept", { a: 1 });
  tables.kvSet("expired", 2, "2020-01-01");
  db.exec("INSERT INTO plugin_storage (pluginId, key, value) VALUES ('seo-optimizer', 'old', 'plain')");
  expect(tables.kvAll()).toEqual({ kept: { a: 1 }, old: "plain" });
  expect([await tables.kv("expired"), await tables.kv("none"), await tables.kv("__secure_keys__")]).toEqual([
    2,
    undefined,
    undefined,
  ]);
  expect(() => tables.kvSet("__secure_keys__", [])).toThrow("Reserved plugin storage key.");
  tables.kvDelete("kept");
  expect(tables.kvAll()).toEqual({ old: "plain" });
});
