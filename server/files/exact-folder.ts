import { createHash } from "node:crypto";
import { lstatSync, readdirSync, readFileSync } from "node:fs";
import { join, resolve, sep } from "node:path";

/** What identifies the content of one file. */
export interface FileIdentity {
  bytes: number;
  sha256: string;
}

/** Files by their path below a folder, with "/" between its segments. */
export type FileMap = Record<string, FileIdentity>;

/** What one kind of folder may hold, and how its faults are called. */
interface FolderRules {
  /** Folders count, too, and so does what is left out. */
  maxEntries: number;
  maxFileBytes: number;
  maxTotalBytes: number;
  isGoodPath: (path: string) => boolean;
  refusal: (code: string) => Error;
  codes: Record<
    "path" | "escape" | "link" | "folder" | "file" | "changed" | "depth" | "entries" | "fileBytes" | "totalBytes",
    string
  >;
}

interface Walk {
  /** Only what lies in this folder below the root. */
  below?: string;
  exclude?: readonly RegExp[];
  identify?: (root: string, path: string) => FileIdentity;
}

/** A SHA-256 as we write it. */
export const HEX = /^[0-9a-f]{64}$/;

const MAX_DEPTH = 32;

export function digest(content: string | Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}

export function identityOf(content: Uint8Array): FileIdentity {
  return { bytes: content.length, sha256: digest(content) };
}

/** Any name can be a file's, "__proto__" too. */
export function emptyFileMap(): FileMap {
  return Object.create(null);
}

/** Reads folders whose every byte counts: no link leads in or out of them, and no file changes while it is read. */
export function createExactReader(rules: FolderRules) {
  const { codes, refusal } = rules;
  return { regularPath, readExactly, fileIdentity, collectFiles };

  /** The path of a real file below the folder. No link may stand on the way to it. */
  function regularPath(root: string, relative: string): string {
    const path = safePath(root, relative);
    if (lstatSync(resolve(root)).isSymbolicLink()) throw refusal(codes.link);
    const segments = relative.split("/");
    for (let length = 1; length <= segments.length; length++) {
      const found = lstatSync(join(root, ...segments.slice(0, length)));
      if (length === segments.length ? !found.isFile() : !found.isDirectory()) throw refusal(codes.file);
    }
    return path;
  }

  /** A file as a whole. One that changes meanwhile is refused: half old and half new it would be nobody's. */
  function readExactly(root: string, relative: string): Buffer {
    const path = regularPath(root, relative);
    const before = lstatSync(path);
    if (before.size > rules.maxFileBytes) throw refusal(codes.fileBytes);
    const content = readFileSync(path);
    const after = lstatSync(regularPath(root, relative));
    const isSame = content.length === before.size && after.size === before.size && after.mtimeMs === before.mtimeMs;
    if (!isSame) throw refusal(codes.changed);
    return content;
  }

  function fileIdentity(root: string, relative: string): FileIdentity {
    return identityOf(readExactly(root, relative));
  }

  /** Every file of a folder. */
  function collectFiles(root: string, { below = "", exclude = [], identify = fileIdentity }: Walk = {}): FileMap {
    const files = emptyFileMap();
    let entries = 0;
    let bytes = 0;
    walk(below, 0);
    return files;

    function walk(folder: string, depth: number): void {
      if (depth > MAX_DEPTH) throw refusal(codes.depth);
      const path = folder ? safePath(root, folder) : resolve(root);
      if (!lstatSync(path).isDirectory()) throw refusal(codes.folder);
      for (const name of readdirSync(path).sort()) {
        if (++entries > rules.maxEntries) throw refusal(codes.entries);
        const entry = folder ? `${folder}/${name}` : name;
        if (!exclude.some((pattern) => pattern.test(entry) || pattern.test(`${entry}/`))) visit(entry, depth);
      }
    }

    function visit(entry: string, depth: number): void {
      const found = lstatSync(safePath(root, entry));
      if (found.isSymbolicLink()) throw refusal(codes.link);
      if (found.isDirectory()) walk(entry, depth + 1);
      else if (found.isFile()) add(entry, identify(root, entry));
      else throw refusal(codes.file);
    }

    function add(entry: string, identity: FileIdentity): void {
      bytes += identity.bytes;
      if (bytes > rules.maxTotalBytes) throw refusal(codes.totalBytes);
      files[entry] = identity;
    }
  }

  /** The path below the folder. Fails for one that is written in any but the plainest way, or that leads out. */
  function safePath(root: string, relative: string): string {
    if (!rules.isGoodPath(relative)) throw refusal(codes.path);
    const path = resolve(root, relative);
    if (!path.startsWith(resolve(root) + sep)) throw refusal(codes.escape);
    return path;
  }
}
