import type { Database } from "better-sqlite3";
import type { GenerateModelCode } from "./asset-code.ts";
import { importLegacy, type ModelToRow } from "./legacy-library.ts";
import { createBaseSchema } from "./migrations/base-schema.ts";
import { MIGRATIONS } from "./migrations/index.ts";
import { schemaVersion, verifyIntegrity } from "./startup-safety.ts";

/** Brings a library to the newest version, inside the caller's transaction; returns whether it took over the old library. */
export function applyChanges(
  db: Database,
  options: { legacyPath: string; modelToRow: ModelToRow; generateModelCode: GenerateModelCode },
): boolean {
  createBaseSchema(db);
  const hasImported = importLegacy(db, options.legacyPath, options.modelToRow);
  addMissingCodes(db, options.generateModelCode);
  // last, so that rows of the old library pass through every migration as well
  runMigrations(db);
  verifyIntegrity(db);
  return hasImported;
}

/** Returns how many migrations the library lacked. */
export function runMigrations(db: Database): number {
  const current = schemaVersion(db);
  const pending = MIGRATIONS.filter(({ version }) => version > current).sort((a, b) => a.version - b.version);
  const record = db.prepare("INSERT INTO schema_migrations (version, name, appliedAt) VALUES (?, ?, ?)");
  const apply = db.transaction(({ version, name, up }: (typeof pending)[number]) => {
    up(db);
    record.run(version, name, new Date().toISOString());
  });
  for (const migration of pending) apply(migration);
  return pending.length;
}

function addMissingCodes(db: Database, generateModelCode: GenerateModelCode): void {
  const codeless = db.prepare("SELECT rowid FROM models WHERE code IS NULL OR code = ''").pluck().all();
  if (codeless.length === 0) return;
  const codes = new Set(db.prepare<[], string>("SELECT code FROM models WHERE code IS NOT NULL").pluck().all());
  const setCode = db.prepare("UPDATE models SET code = ? WHERE rowid = ?");
  for (const row of codeless) {
    const code = generateModelCode(codes);
    codes.add(code);
    setCode.run(code, row);
  }
}
