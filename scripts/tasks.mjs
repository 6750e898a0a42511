// One command each for a fresh clone: installs what is missing, builds what is stale, then starts or tests.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  unlinkSync,
  writeFileSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { takeBuildTurn } from "./build-turn.mjs";
import { gatherDocuments } from "./gather-documents.mjs";
import { inOurLanguage } from "./in-our-language.mjs";
import { prepareTestPrograms } from "./test-programs.mjs";

process.chdir(join(import.meta.dirname, ".."));
delete process.env.NODE_ENV; // the user's own, or npm's, which sets it for `omit=dev`: with "production" no test of the page runs
// npm hands a signal to its shell only, which ends without telling us: end when it is gone
const shell = process.ppid;
const watch = () => process.ppid === shell || process.kill(process.pid, "SIGTERM");
if (process.env.npm_lifecycle_event) setInterval(watch, 250).unref();
const platform = `${process.platform}-${process.arch}-node${process.versions.modules}`;

/**
 * What ends this process ends the program, too. One that would go on when asked to stop has to be killed.
 * @param {string} file @param {string[]} args @param {{ mustBeKilled?: boolean }} [options]
 */
function run(file, args, { mustBeKilled = false } = {}) {
  return new Promise((done, fail) => {
    const child = spawn(file, args, { stdio: "inherit" });
    /** @type {NodeJS.Signals[]} */
    const signals = mustBeKilled ? ["SIGTERM", "SIGINT", "SIGHUP"] : ["SIGTERM"];
    const stop = (/** @type {NodeJS.Signals} */ signal) => {
      child.kill(mustBeKilled ? "SIGKILL" : signal);
      if (mustBeKilled) process.kill(process.pid, signal);
    };
    for (const signal of signals) process.once(signal, stop);
    child.on("error", fail);
    child.on("close", (code, signal) => {
      // else the server, which runs in this process, could not be ended
      for (const signal of signals) process.off(signal, stop);
      if (code === 0) done(0);
      else fail(Object.assign(new Error(`${args[0]} ended with ${signal ?? code}`), { exitCode: code ?? 1 }));
    });
  });
}
const node = (/** @type {string[]} */ ...args) => run(process.execPath, args);
const readKey = (/** @type {string} */ file) => (existsSync(file) ? readFileSync(file, "utf8") : "");

/**
 * npm as a script of its own, so that no shell is needed on Windows.
 * @param {string[]} args @param {{ mustBeKilled?: boolean }} [options]
 */
async function npm(args, options) {
  const beside = join(dirname(process.execPath), "node_modules/npm/bin/npm-cli.js");
  // whoever types `yarn start` or `pnpm start` has another program in this variable
  const cli = [process.env.npm_execpath, beside].find((path) => path?.endsWith("npm-cli.js") && existsSync(path));
  const whole = [...args, ...DESPITE_SETTINGS];
  try {
    await (cli ? run(process.execPath, [cli, ...whole], options) : run("npm", whole, options));
  } catch (failure) {
    console.error(
      inOurLanguage(
        "Plivora could not be installed; the reason stands above. Make sure that you are online, that this folder lies on your computer's own disk and that no Plivora is running, then start again.",
        "Plivora 安装失败，原因见上文。请确认网络已连接、此文件夹位于本机磁盘上且没有正在运行的 Plivora，然后重新启动。",
      ),
    );
    throw failure;
  }
}

/** The user's own settings of npm may leave out what the program needs, or put it elsewhere. */
const DESPITE_SETTINGS = ["--include=dev", "--include=optional", "--no-global", "--bin-links", "--no-engine-strict"];

/** A new Node.js needs only SQLite anew: without a network, `npm ci` would take away what the former one runs with. */
async function install() {
  await unlessDone("node_modules/.installed", installedKey, () =>
    // it goes on installing when asked to stop, and the next start would meet it there
    npm(["ci", "--ignore-scripts", "--prefer-offline", "--no-audit", "--no-fund"], { mustBeKilled: true }),
  );
  await unlessDone("node_modules/better-sqlite3/build/.platform", () => platform, placeSqlite);
}

/** Also changes when somebody has added or removed packages by hand: npm keeps a list of those that lie there. */
function installedKey() {
  const hash = createHash("sha256").update(`${process.platform}-${process.arch}`);
  for (const file of ["package-lock.json", "node_modules/.package-lock.json"]) hash.update(readKey(file));
  return hash.digest("hex");
}

/** @param {string} file @param {() => string} key @param {() => Promise<unknown>} work */
async function unlessDone(file, key, work) {
  if (readKey(file) === key()) return;
  await rm(file, { force: true }); // first, so that work which is cut off is done again
  await work();
  writeFileSync(file, key());
}

/** The one native package that is downloaded or compiled (about a minute); its binary is kept per user for the next install. */
async function placeSqlite() {
  const { version } = JSON.parse(readFileSync("node_modules/better-sqlite3/package.json", "utf8"));
  const caches = process.env.LOCALAPPDATA ?? process.env.XDG_CACHE_HOME ?? join(homedir(), ".cache");
  const cache = join(caches, "plivora-build");
  const kept = join(cache, `better-sqlite3-${version}-${platform}.node`);
  const built = "node_modules/better-sqlite3/build/Release/better_sqlite3.node";
  await rm(built, { force: true }); // written over, it would crash a Plivora that runs with it
  if (existsSync(kept)) {
    mkdirSync(dirname(built), { recursive: true });
    copyFileSync(kept, built);
    try {
      return await node("-e", "new (require('better-sqlite3'))(':memory:').close()");
    } catch {
      unlinkSync(kept); // it doesn't fit this system
    }
  }
  await npm(["rebuild", "--ignore-scripts=false", "better-sqlite3"]);
  try {
    mkdirSync(cache, { recursive: true });
    copyFileSync(built, `${kept}.${process.pid}`);
    renameSync(`${kept}.${process.pid}`, kept);
  } catch {
    // It can't be written, or a virus scanner on Windows is looking into it. The next install takes a minute longer then.
  }
}

/** What lies in the project and goes into no build, such as the settings that the server keeps in its working folder. */
const NOT_BUILT = /^(node_modules|dist|e2e|slicer-config\.json.*)$|\.test\.ts$/;

/** Names, sizes and times of every source file: changes when anything that is built changes. */
function sourcesKey() {
  const hash = createHash("sha256").update(readKey("node_modules/.installed"));
  const walk = (/** @type {string} */ folder) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.name.startsWith(".") || NOT_BUILT.test(path)) continue;
      if (entry.isDirectory()) walk(path);
      else {
        const { size, mtimeMs } = statSync(path);
        hash.update(`${path}\0${size}\0${mtimeMs}\n`);
      }
    }
  };
  walk(".");
  return hash.digest("hex");
}

/** Vite takes both signs for the end of a path. What has been built runs there all the same. */
function refuseUnfitFolder() {
  const folder = process.cwd();
  if (!/[#?]/.test(folder)) return;
  if (readKey("node_modules/.installed") === installedKey() && readKey("dist/.built") === sourcesKey()) return;
  throw inOurLanguage(
    `Plivora can't be built in a folder with "#" or "?" in its path. Rename or move it, then start again: ${folder}`,
    `路径中含有“#”或“?”时无法构建 Plivora。请重命名或移动该文件夹，然后重新启动：${folder}`,
  );
}

async function build() {
  // A module that was removed must not live on here. `rmSync` would overlook it on Windows, if the path has a "ü".
  await rm("dist", { recursive: true, force: true, maxRetries: 5 });
  await Promise.all([
    compile("node"),
    compile("web"),
    node("node_modules/vite/bin/vite.js", "build", "--logLevel", "warn"),
  ]);
  gatherDocuments();
  await node("scripts/build-plugins.mjs");
  await node("scripts/write-build-manifest.mjs");
}

const compile = (/** @type {string} */ part) => node("node_modules/typescript/bin/tsc", "-p", `tsconfig.${part}.json`);

async function check() {
  const biome = node("node_modules/@biomejs/biome/bin/biome", "check", "--error-on-warnings", ".");
  await Promise.all([biome, node("scripts/check-imports.mjs"), compile("page"), compile("test"), compile("e2e")]);
}

const [task, ...rest] = process.argv.slice(2);
let testing = false;
try {
  refuseUnfitFolder();
  const turn = await takeBuildTurn();
  await install();
  if (task === "check") await check();
  const key = sourcesKey(); // before the build: what is saved during it may have come too late
  await unlessDone("dist/.built", () => key, build);
  turn.close();
  if (task === "start" || task === "server") {
    // The user's library never lies in the clone, where a build or a clean-up could take it away.
    const { userDataFolder } = await import("../dist/server/core/user-data-folder.js");
    process.env.PLIVORA_DATA_DIR ||= userDataFolder();
    // Else the server obeys any page on the port of our development server, which other web projects use, too.
    process.env.NODE_ENV = "production";
    await import(task === "start" ? "../dist/desktop/main.js" : "../dist/server/main.js");
  }
  if (task === "test") {
    prepareTestPrograms();
    testing = true;
    await node("node_modules/vitest/vitest.mjs", "run", ...rest);
  }
} catch (failure) {
  const { exitCode } = /** @type {{ exitCode?: number }} */ (failure);
  // a program that was run has said itself what is wrong, and the test run's last line is its summary
  if (exitCode === undefined) console.error(failure);
  if (task === "test" && !testing) console.log("0 passed, 1 failed");
  process.exitCode = exitCode ?? 1;
}
