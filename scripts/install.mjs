// Installs the packages that the program is built of and runs with.
import { createHash } from "node:crypto";
import { copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, unlinkSync } from "node:fs";
import { rm } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { inOurLanguage } from "./in-our-language.mjs";
import { node, run } from "./run-program.mjs";
import { readKey, unlessDone } from "./unless-done.mjs";

const platform = `${process.platform}-${process.arch}-node${process.versions.modules}`;
/** They tell what was installed last. */
const PACKAGES = "node_modules/.installed";
const SQLITE = "node_modules/better-sqlite3/build/.platform";
/** npm's own list of what lies there, which it writes last. */
const NPM_LIST = "node_modules/.package-lock.json";

/** A new Node.js needs only SQLite anew: without a network, `npm ci` would take away what the former one runs with. */
export async function install() {
  await unlessDone(PACKAGES, packagesKey, async () => {
    await rm(NPM_LIST, { force: true });
    // it goes on installing when asked to stop, and the next start would meet it there
    await npm(["ci", "--ignore-scripts", "--no-audit", "--no-fund"], { mustBeKilled: true });
  });
  await unlessDone(SQLITE, () => platform, placeSqlite);
}

/** Whether nothing has to be installed. */
export const isInstalled = () => readKey(PACKAGES) === packagesKey() && readKey(SQLITE) === platform;

/** Also changes when somebody has added or removed packages by hand. */
function packagesKey() {
  const hash = createHash("sha256").update(`${process.platform}-${process.arch}`);
  for (const file of ["package-lock.json", NPM_LIST]) hash.update(readKey(file));
  return hash.digest("hex");
}

/** The one native package that is downloaded or compiled (about a minute); its binary is kept per user for the next install. */
async function placeSqlite() {
  const { version } = JSON.parse(readFileSync("node_modules/better-sqlite3/package.json", "utf8"));
  const caches = process.env.LOCALAPPDATA || process.env.XDG_CACHE_HOME || join(homedir(), ".cache");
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
    // npm 10 also ends without an error when it has lost the network.
    if (!existsSync(NPM_LIST)) throw Object.assign(new Error("npm ended too early"), { exitCode: 1 });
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
const DESPITE_SETTINGS = [
  "--include=dev",
  "--include=optional",
  "--no-global",
  "--bin-links",
  "--no-engine-strict",
  "--install-strategy=hoisted",
];
