// One command each for a fresh clone: installs what is missing, builds what is stale, then starts or tests.
import { createHash } from "node:crypto";
import { readdirSync, statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { isProgramRunning, noteRunningProgram, takeBuildTurn } from "./build-turn.mjs";
import { gatherDocuments } from "./gather-documents.mjs";
import { inOurLanguage } from "./in-our-language.mjs";
import { install, isInstalled } from "./install.mjs";
import { node } from "./run-program.mjs";
import { prepareTestPrograms } from "./test-programs.mjs";
import { readKey, unlessDone } from "./unless-done.mjs";

process.chdir(join(import.meta.dirname, ".."));
delete process.env.NODE_ENV; // the user's own, or npm's, which sets it for `omit=dev`: with "production" no test of the page runs
// npm hands a signal to its shell only, which ends without telling us: end when it is gone. Windows tells all of them, and goes
// on naming a shell that is gone.
const shell = process.ppid;
const watch = () => process.ppid === shell || process.kill(process.pid, "SIGTERM");
if (process.env.npm_lifecycle_event && process.platform !== "win32") setInterval(watch, 250).unref();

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
  if (!/[#?]/.test(folder) || isReady()) return;
  throw inOurLanguage(
    `Plivora can't be built in a folder with "#" or "?" in its path. Rename or move it, then start again: ${folder}`,
    `路径中含有“#”或“?”时无法构建 Plivora。请重命名或移动该文件夹，然后重新启动：${folder}`,
  );
}

/** A build would take the files away from it, as when Plivora was updated while it waited in the tray. */
async function refuseBesideProgram() {
  if (!(await isProgramRunning()) || isReady()) return;
  throw inOurLanguage(
    "Plivora still runs, but its files have changed since. Quit it first, by its icon in the tray if its window is closed, then start again.",
    "Plivora 仍在运行，但它的文件已有改动。请先退出它（如果窗口已关闭，请使用托盘图标），然后重新启动。",
  );
}

/** Whether there is nothing to install and nothing to build. */
const isReady = () => isInstalled() && readKey("dist/.built") === sourcesKey();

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
const isStart = task === "start" || task === "server";
let testing = false;
try {
  refuseUnfitFolder();
  const turn = await takeBuildTurn();
  if (isStart) await refuseBesideProgram();
  await install();
  if (task === "check") await check();
  const key = sourcesKey(); // before the build: what is saved during it may have come too late
  await unlessDone("dist/.built", () => key, build);
  if (isStart) await noteRunningProgram(); // before the next start has its turn
  turn.close();
  if (isStart) {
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
