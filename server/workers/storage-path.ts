import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { Failure } from "../../common/failure.ts";
import { isReallyWithin } from "../files/contained-path.ts";

const outside = (label: string) => new Failure(400, `${label} is outside the configured Plivora storage roots.`);
const missing = (label: string) => new Failure(400, `${label} does not exist.`);

/** The absolute path that a task names, which must lie in one of the folders. `label` is what a refusal calls it. */
export function permittedPath(
  value: unknown,
  { roots, label, mustExist = true }: { roots: readonly string[]; label: string; mustExist?: boolean },
): string {
  const text = String(value ?? "").trim();
  const path = resolve(text);
  if (text === "" || !roots.some((root) => isReallyWithin(root, path))) throw outside(label);
  if (mustExist && !existsSync(path)) throw missing(label);
  return path;
}
