// Holds every import against one table of who may import whom, and refuses a room that the table doesn't name.
import { readdirSync, readFileSync } from "node:fs";
import { join, posix, sep } from "node:path";

/** What each folder may import besides itself. Tests may import `testing`, too. */
const FOLDERS = {
  common: ["format-capabilities.json"],
  server: ["common"],
  src: ["common", "index.html"],
  desktop: ["server", "common"],
  "renderer-plugins": ["common"],
  testing: ["desktop", "server", "common"],
  e2e: ["testing", "desktop", "server", "common", "vite.config.ts"],
  bench: ["desktop", "server", "common"],
  scripts: ["desktop", "server", "common"],
};

/**
 * The rooms inside a folder, from the top floor down. A room imports from the floors below its own, never from a room
 * beside it.
 */
const FLOORS = {
  server: [
    ["main.ts"],
    ["server.ts"],
    ["routes"],
    ["route-context.ts"],
    ["workers"],
    ["products", "listings", "sites"],
    ["imports", "assistant"],
    ["assets"],
    ["previews"],
    ["formats"],
    ["plugins", "tasks", "ai"],
    ["access"],
    ["core"],
    ["db"],
    ["files", "plugin-trusted-keys.json"],
  ],
  src: [
    ["desktop-session-bootstrap.ts"],
    ["main.ts"],
    ["products", "assistant"],
    ["detail"],
    ["library", "imports", "settings"],
    ["browser", "plugins"],
    ["preview"],
    ["shell"],
    ["texts", "styles"],
  ],
  "renderer-plugins": [["*"], ["shared"]], // each plug-in is a room, and all stand side by side
};

/** An import of any kind, or a worker: the page names it like an import, the server by its path in the project. */
const IMPORT =
  /(?:\bfrom\s*|\bimport\s*\(?\s*|\bWorker\(\s*new URL\(\s*)["'`](\.[^"'`?]+)|["'`](server\/[\w/-]+-worker)["'`]/g;

process.chdir(join(import.meta.dirname, ".."));
const refusals = new Set(listModules().flatMap(refusalsOf));
for (const refusal of refusals) console.error(refusal);
if (refusals.size > 0) process.exitCode = 1;

function listModules() {
  return readdirSync(".", { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !/^(\..*|node_modules|dist)$/.test(entry.name))
    .flatMap(({ name }) => readdirSync(name, { recursive: true }).map((path) => join(name, String(path))))
    .filter((path) => /\.[cm]?[jt]s$/.test(path))
    .map((path) => path.replaceAll(sep, "/"));
}

function refusalsOf(/** @type {string} */ file) {
  const isTest = file.includes(".test.");
  const room = roomOf(file.replace(".test.", "."));
  const others = othersFor(room);
  if (!others) return [`${room} has no place in the table of scripts/check-imports.mjs yet: give it one`];

  const allowed = [room, ...others, ...(isTest ? ["testing"] : [])];
  const names = ["itself", ...allowed.slice(1).map((name) => posix.basename(name))].join(", ");
  return importsOf(file)
    .filter(({ path }) => !allowed.some((name) => `${path}/`.startsWith(`${name}/`)))
    .map(({ path, line }) => `${file}:${line}: ${room} may not import ${roomOf(path)}, only ${names}`);
}

function importsOf(/** @type {string} */ file) {
  const text = readFileSync(file, "utf8");
  return [...text.matchAll(IMPORT)].map(({ index, 1: relative, 2: worker }) => ({
    path: worker ?? posix.join(posix.dirname(file), relative).replace(/^dist\//, ""), // built files lie as their sources do
    line: text.slice(0, index).split("\n").length,
  }));
}

/** "server/core" for all that lies there; a folder without floors is one room. */
function roomOf(/** @type {string} */ path) {
  const [folder, name] = path.split("/");
  return folder in FLOORS ? `${folder}/${name}` : folder;
}

/** What a room may import besides itself; undefined when the table doesn't name it. */
function othersFor(/** @type {string} */ room) {
  const [folder, name] = room.split("/");
  if (!(folder in FLOORS)) return FOLDERS[folder];
  const floorOf = (/** @type {string} */ sought) => FLOORS[folder].findIndex((rooms) => rooms.includes(sought));
  const floor = floorOf(name) < 0 ? floorOf("*") : floorOf(name);
  if (floor < 0) return undefined;
  const below = FLOORS[folder].slice(floor + 1).flat();
  return [...below.map((lower) => `${folder}/${lower}`), ...FOLDERS[folder]];
}
