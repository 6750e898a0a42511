// Runs a command with another Node.js: `node scripts/with-node.mjs newest npm test`. "newest" is the newest one that has
// long-term support, which whoever installs Node.js today gets; "oldest" the first that the program runs with; a number, such
// as 22, the last of that line. It is fetched for this system, with the headers that native packages are built with.
import { execFileSync, spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";

const [wanted = "newest", command = "node", ...args] = process.argv.slice(2);
const folder = mkdtempSync(join(tmpdir(), "plivora-node-"));
try {
  const node = findNode(wanted);
  const PATH = [join(node, "bin"), process.env.PATH].join(delimiter);
  const { status } = spawnSync(command, args, {
    stdio: "inherit",
    env: { ...process.env, PATH, npm_package_config_node_gyp_nodedir: node },
  });
  process.exitCode = status ?? 1;
} finally {
  rmSync(folder, { recursive: true, force: true });
}

function findNode(/** @type {string} */ wanted) {
  if (wanted === "newest") return fetchSupportedNode("latest");
  if (wanted !== "oldest") return fetchNode(wanted).path;
  const { engines } = JSON.parse(readFileSync(join(import.meta.dirname, "../package.json"), "utf8"));
  return fetchNode(engines.node.match(/[\d.]+/)[0]).path;
}

/** A new version gets its long-term support half a year later: until then it's the one before. */
function fetchSupportedNode(/** @type {string} */ version) {
  const { path, major, hasSupport } = fetchNode(version);
  return hasSupport ? path : fetchSupportedNode(`<${major}`);
}

function fetchNode(/** @type {string} */ version) {
  const name = `node-${process.platform}-${process.arch}`;
  const install = ["install", "--prefix", folder, "--no-audit", "--no-fund", `${name}@${version}`];
  execFileSync("npm", install, { stdio: "inherit" });
  const path = join(folder, "node_modules", name);
  const about = "JSON.stringify([process.version, parseInt(process.versions.node), Boolean(process.release.lts)])";
  const [fullVersion, major, hasSupport] = JSON.parse(
    execFileSync(join(path, "bin/node"), ["-p", about], { encoding: "utf8" }),
  );
  console.log(`Node.js ${fullVersion}`);
  return { path, major, hasSupport };
}
