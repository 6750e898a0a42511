import { randomInt } from "node:crypto";
import type { Database } from "better-sqlite3";

/** Capital letters and digits that nobody mistakes for one another. */
export const SKU_CHARS = "ABCDEFGHJKMNPQRSTUVWXYZ23456789";

const MAX_DRAWS = 100;

interface CodesInUse {
  has(code: string): boolean;
}

export type GenerateModelCode = (existingCodes?: CodesInUse) => string;

/** A new asset code such as "3D-K3F9-AB7Q" that isn't among the given ones. */
export function generateModelCode(existingCodes: CodesInUse = new Set<string>()): string {
  const time = Date.now().toString(36).toUpperCase();
  for (let draw = 0; draw < MAX_DRAWS; draw++) {
    const code = `3D-${time.slice(-4)}-${randomCharacters(4)}`;
    if (!existingCodes.has(code)) return code;
  }
  return `3D-${time}`;
}

/** Makes codes that no asset of the library bears, unless the caller hands in the codes to avoid. */
export function createModelCodeMaker(db: Database): GenerateModelCode {
  const findCode = db.prepare("SELECT 1 FROM models WHERE code = ?");
  const library = { has: (code: string) => findCode.get(code) !== undefined };
  return (existingCodes = library) => generateModelCode(existingCodes);
}

function randomCharacters(count: number): string {
  return Array.from({ length: count }, () => SKU_CHARS.charAt(randomInt(SKU_CHARS.length))).join("");
}
