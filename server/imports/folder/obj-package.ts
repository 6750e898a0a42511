import { existsSync } from "node:fs";
import { readFile, realpath, stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { isReallyWithin } from "../../files/contained-path.ts";
import { portableRelativePath, withForwardSlashes } from "./portable-path.ts";

/** A file that a model needs: a material that an OBJ file names, or a texture that a material names. */
interface Dependency {
  kind: "material" | "texture";
  /** The file that names it. */
  from: string;
  /** As written there. */
  reference: string;
  /** Whether it leads out of the unit's folder; such a file isn't looked at. */
  unsafe: boolean;
  relativePath: string | null;
  exists: boolean;
}

export interface ObjPackage {
  kind: "obj_dependency_package";
  status: "ready" | "review";
  primaryFiles: string[];
  dependencies: Dependency[];
  missingDependencies: string[];
  unsafeReferences: string[];
}

const MAX_TEXT_BYTES = 2 * 1024 * 1024;
const REFERENCES_PER_TURN = 100;
const LINES = {
  material: /^[ \t]*mtllib[ \t]+(.*)$/gim,
  texture: /^[ \t]*(?:map_Ka|map_Kd|map_bump|bump|disp|decal|refl)[ \t]+(\S.*)$/gim,
};

/** Follows the references of OBJ files to their materials, and from there to the textures. */
export async function analyzeObjPackage(sourceRoot: string, objFiles: readonly string[]): Promise<ObjPackage> {
  const dependencies: Dependency[] = [];
  const followed = new Set<Dependency | string>();
  const isNew = (key: Dependency | string) => followed.size < followed.add(key).size;
  for (const objFile of objFiles) {
    for await (const material of findReferences(sourceRoot, objFile, "material")) {
      dependencies.push(material);
      if (!material.exists) continue;
      const materialFile = resolve(sourceRoot, material.relativePath!);
      // A small model can name one material ten thousand times, in as many spellings, and that as many textures.
      if (!isNew(material) || !isNew(await pathOnDisk(materialFile))) continue;
      for await (const texture of findReferences(sourceRoot, materialFile, "texture")) dependencies.push(texture);
    }
  }
  const missing = dependencies.filter(({ unsafe, exists }) => !unsafe && !exists);
  const unsafe = dependencies.filter((dependency) => dependency.unsafe);
  return {
    kind: "obj_dependency_package",
    status: missing.length + unsafe.length > 0 ? "review" : "ready",
    primaryFiles: objFiles.map((path) => portableRelativePath(sourceRoot, path)),
    dependencies,
    missingDependencies: missing.map(({ reference }) => reference),
    unsafeReferences: unsafe.map(({ reference }) => reference),
  };
}

/** What a file refers to, in its own order. The same words always give the same record. */
async function* findReferences(
  sourceRoot: string,
  fromFile: string,
  kind: Dependency["kind"],
): AsyncGenerator<Dependency> {
  const known = new Map<string, Dependency>();
  let met = 0;
  for (const [, text] of (await readText(fromFile)).matchAll(LINES[kind])) {
    const written = kind === "texture" ? withoutOptions(text!) : text!;
    let dependency = known.get(written);
    if (!dependency) {
      dependency = resolveReference(sourceRoot, fromFile, kind, written);
      known.set(written, dependency);
    }
    yield dependency;
    if (++met % REFERENCES_PER_TURN === 0) await nextTurn(); // the disk is asked about each that is new
  }
}

function resolveReference(sourceRoot: string, fromFile: string, kind: Dependency["kind"], written: string): Dependency {
  const from = portableRelativePath(sourceRoot, fromFile);
  const reference = written.trim().replace(/^["']|["']$/g, "");
  // Files from Windows name their textures with backslashes, wherever they are read.
  const path = resolve(dirname(fromFile), withForwardSlashes(reference));
  const unsafe = reference === "" || !isReallyWithin(sourceRoot, path);
  if (unsafe) return { kind, from, reference, unsafe, relativePath: null, exists: false };
  return {
    kind,
    from,
    reference,
    unsafe,
    relativePath: portableRelativePath(sourceRoot, path),
    exists: existsSync(path),
  };
}

/** Options have values of their own: with them, only the last word is the file. */
function withoutOptions(text: string): string {
  const reference = text.trim();
  return reference.startsWith("-") ? reference.split(/\s+/).at(-1)! : reference;
}

/** As the disk has it; some systems find a file by many spellings of its name. */
function pathOnDisk(path: string): Promise<string> {
  return realpath(path).catch(() => path); // it may have gone meanwhile
}

/** Empty for what is too long or can't be read. */
async function readText(path: string): Promise<string> {
  try {
    const file = await stat(path);
    // Reading a pipe would never end.
    return file.isFile() && file.size <= MAX_TEXT_BYTES ? await readFile(path, "utf8") : "";
  } catch {
    return "";
  }
}
