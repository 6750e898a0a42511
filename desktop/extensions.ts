import { existsSync, readdirSync, statSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { BrowserExtension, DesktopAnswer } from "../common/desktop-records.ts";
import type { DesktopContext } from "./desktop-context.ts";
import { canonicalDesktopTarget, desktopPathWithin, isSameDesktopPath } from "./desktop-targets.ts";
import { getExtRoot } from "./file-grants.ts";

type Context = Pick<DesktopContext, "platform" | "messages" | "folders" | "mt">;

const MAX_TREE_ENTRIES = 50_000;

/**
 * Lets the page list and remove the extensions of the browser that the window has, where the toolkit has any. Answers
 * what loads those of the user's folder: this release leaves them alone, and takes in no new ones.
 */
export function setupExtensionIPC({ platform: { extensions }, messages, folders, mt }: Context) {
  if (!extensions) return null;
  const root = getExtRoot(folders);
  /** The folder of each that was loaded from there, by its id. */
  const extPaths = new Map<string, string>();
  const refuse = (): DesktopAnswer => ({ ok: false, error: mt("ipcDenied") });

  messages.onRequest("list-extensions", (): BrowserExtension[] =>
    extensions.list().map((extension) => ({ ...extension, path: extPaths.get(extension.id) ?? "" })),
  );
  messages.onRequest("load-extension", refuse);
  messages.onRequest("install-extension", refuse);
  messages.onRequest("uninstall-extension", async (_from, id): Promise<DesktopAnswer> => {
    try {
      await uninstall(String(id));
      return { ok: true };
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  });
  return { loadLocalExtensions };

  async function uninstall(id: string): Promise<void> {
    const path = extPaths.get(id);
    const folder = path && desktopPathWithin(root, path) ? await requireOwnFolder(path) : null;
    await extensions!.remove(id);
    extPaths.delete(id);
    if (folder) await rm(folder, { recursive: true });
  }

  /** The real folder, once it is sure that nothing else goes with it. */
  async function requireOwnFolder(path: string): Promise<string> {
    const realRoot = canonicalDesktopTarget(root, "directory");
    const folder = canonicalDesktopTarget(path, "directory");
    const isOwn = desktopPathWithin(realRoot, folder) && !isSameDesktopPath(realRoot, folder);
    if (!isOwn) throw new Error(mt("targetDenied"));
    await extensionTreeWithin(folder);
    return folder;
  }

  async function loadLocalExtensions(): Promise<void> {
    for (const name of existsSync(root) ? readdirSync(root) : []) {
      const folder = join(root, name);
      if (!existsSync(join(folder, "manifest.json"))) continue;
      try {
        extPaths.set(await extensions!.load(folder), folder);
        console.log("[Extension] Loaded:", name);
      } catch (error) {
        console.warn(`[Extension] Failed to load ${name}:`, (error as Error).message);
      }
    }
  }
}

/** Fails when something in the folder leads out of it. */
async function extensionTreeWithin(root: string): Promise<void> {
  const folders = new Set<string>();
  let entries = 0;
  await visit(root);

  async function visit(path: string): Promise<void> {
    if (++entries > MAX_TREE_ENTRIES) throw new Error("EXTENSION_TREE_LIMIT");
    const real = canonicalDesktopTarget(path, "any");
    if (!desktopPathWithin(root, real)) throw new Error("EXTENSION_TREE_ESCAPE");
    if (statSync(real).isFile()) return;
    const folder = real.toLowerCase();
    if (folders.has(folder)) throw new Error("EXTENSION_TREE_CYCLE");
    folders.add(folder);
    for (const name of await readdir(real)) await visit(join(real, name));
  }
}
