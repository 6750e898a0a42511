// One command each for a fresh clone: installs what is missing, builds what is stale, then starts or tests.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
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
import { createServer } from "node:net";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { gatherDocuments } from "./gather-documents.mjs";
import { prepareTestPrograms } from "./test-programs.mjs";

process.chdir(join(import.meta.dirname, ".."));
// npm hands a signal to its shell only, which ends without telling us: end when it is gone
const shell = process.ppid;
const watch = () => process.ppid === shell || process.kill(process.pid, "SIGTERM");
if (process.env.npm_lifecycle_event) setInterval(watch, 250).unref();
const platform = `${process.platform}-${process.arch}-node${process.versions.modules}`;

/** @param {string} file @param {string[]} args */
function run(file, args) {
  return new Promise((done, fail) => {
    const child = spawn(file, args, { stdio: "inherit" });
    // Asked to stop, `npm ci` still installs everything, and the next start would meet it there: it has to be killed.
    const isInstall = args.includes("--ignore-scripts");
    const signals = isInstall ? ["SIGTERM", "SIGINT", "SIGHUP"] : ["SIGTERM"];
    const stop = () => child.kill(isInstall ? "SIGKILL" : "SIGTERM");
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

/** npm as a script of its own, so that no shell is needed on Windows. */
function npm(/** @type {string[]} */ ...args) {
  const cli = process.env.npm_execpath ?? join(dirname(process.execPath), "node_modules/npm/bin/npm-cli.js");
  return existsSync(cli) ? node(cli, ...args) : run("npm", args);
}

/** @param {string} en @param {string} zh */
const inOurLanguage = (en, zh) => (Intl.DateTimeFormat().resolvedOptions().locale.startsWith("zh") ? zh : en);

/**
 * Two starts at once would take each other's files away, so the later one waits. The name that it waits for is free when
 * its holder ends, however that happens. A Mac knows no such names, and goes without.
 */
async function takeTurn() {
  const name = `plivora-build-${createHash("sha256").update(process.cwd()).digest("hex")}`;
  const address = process.platform === "win32" ? `\\\\.\\pipe\\${name}` : `\0${name}`;
  const turn = createServer().unref();
  const isTaken = () =>
    once(turn.listen(address), "listening").then(
      () => false,
      ({ code }) => code === "EADDRINUSE",
    );
  if (await isTaken()) {
    console.log(
      inOurLanguage(
        "Waiting for another start that is at work in this folder. If it hangs, end it.",
        "正在等待此文件夹中的另一次启动完成。如果它没有响应，请结束它。",
      ),
    );
    while (await isTaken()) await setTimeout(500);
  }
  return turn;
}

/** A new Node.js needs only SQLite anew: without a network, `npm ci` would take away what the former one runs with. */
async function install() {
  const system = `${process.platform}-${process.arch}`;
  const hash = createHash("sha256").update(system).update(readFileSync("package-lock.json")).digest("hex");
  const all = ["--include=dev", "--include=optional"]; // whatever the user's own settings leave out
  const quiet = ["--no-audit", "--no-fund"];
  await unlessDone("node_modules/.installed", hash, () => npm("ci", "--ignore-scripts", ...all, ...quiet));
  await unlessDone("node_modules/.sqlite", platform, placeSqlite);
}

/** @param {string} file @param {string} key @param {() => Promise<unknown>} work */
async function unlessDone(file, key, work) {
  if (readKey(file) === key) return;
  await rm(file, { force: true });
  await work();
  writeFileSync(file, key);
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
  await npm("rebuild", "--ignore-scripts=false", "better-sqlite3");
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

async function build() {
  const key = sourcesKey();
  if (readKey("dist/.built") === key) return;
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
  writeFileSync("dist/.built", key);
}

const compile = (/** @type {string} */ part) => node("node_modules/typescript/bin/tsc", "-p", `tsconfig.${part}.json`);

async function check() {
  const biome = node("node_modules/@biomejs/biome/bin/biome", "check", "--error-on-warnings", ".");
  await Promise.all([biome, node("scripts/check-imports.mjs"), compile("page"), compile("test"), compile("e2e")]);
}

const [task, ...rest] = process.argv.slice(2);
let testing = false;
try {
  if (/[#?]/.test(process.cwd()) && readKey("dist/.built") !== sourcesKey()) {
    throw inOurLanguage(
      `Plivora can't be built in a folder with "#" or "?" in its path. Rename or move it, then start again: ${process.cwd()}`,
      `路径中含有“#”或“?”时无法构建 Plivora。请重命名或移动该文件夹，然后重新启动：${process.cwd()}`,
    );
  }
  const turn = await takeTurn();
  await install();
  if (task === "check") await check();
  await build();
  turn.close();
  if (task === "start" || task === "server") {
    // The user's library never lies in the clone, where a build or a clean-up could take it away.
    const { userDataFolder } = await import("../dist/server/core/user-data-folder.js");
    process.env.PLIVORA_DATA_DIR ||= userDataFolder();
    // Else the server obeys any page on the port of our development server, which other web projects use, too. Not
    // sooner: npm leaves out what the build needs when it is set.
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
