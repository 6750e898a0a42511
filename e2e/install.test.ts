/*
 * Runs the real `install` from scripts/install.mjs in child processes whose working directory is a
 * temporary folder, so that the installation happens there. One test gives it an npm that achieves
 * nothing, the other a small registry served by the test itself, which publishes a second version
 * between two installations.
 */
import { execFile, spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { serve } from "../testing/served-app.ts";

/**
 * The path is made absolute from the test's own working directory, because the child runs in
 * another folder and couldn't resolve a relative one.
 */
const script = `import { install } from "${pathToFileURL("scripts/install.mjs")}"; await install();`;

test("packages that npm has left unfinished without an error are installed anew by the next start", () => {
  const folder = createTestFolder();
  // This npm leaves an empty node_modules and exits with 0, so neither its exit code nor the
  // folder's existence shows that packages are lacking. The second start finds that folder already
  // there.
  const npm = putFile(join(folder, "npm-cli.js"), 'require("node:fs").mkdirSync("node_modules", { recursive: true });');
  for (const start of ["the first start", "the next start"]) {
    const { stderr } = spawnSync(process.execPath, ["--input-type=module", "-e", script], {
      cwd: folder,
      encoding: "utf8",
      env: { ...process.env, npm_execpath: npm, LC_ALL: "C" },
    });
    expect(stderr, start).toContain("Plivora could not be installed");
  }
});

test("an update brings a package that was published since the last installation", async () => {
  const folder = createTestFolder();
  const name = "better-sqlite3"; // which every installation looks for
  // Shared with the server below, which turns it into JSON anew for each request: version 1.0.1 is
  // unknown until the second round adds it.
  const versions: Record<string, object> = {};
  const registry = await serve(({ url }, response) => {
    response.end(url?.endsWith(".tgz") ? readFileSync(join(folder, url)) : JSON.stringify({ name, versions }));
  });
  // Both rounds use the same npm cache, so the second may meet a list of versions stored when
  // 1.0.0 was the only one.
  const env = {
    ...process.env,
    npm_config_registry: registry,
    npm_config_noproxy: "127.0.0.1",
    npm_config_cache: join(folder, "npm-cache"),
    XDG_CACHE_HOME: join(folder, "cache"),
  };
  for (const version of ["1.0.0", "1.0.1"]) {
    putFile(join(folder, "package/package.json"), JSON.stringify({ name, version }));
    putFile(join(folder, "package/build/Release/better_sqlite3.node"));
    spawnSync("tar", ["-czf", `${version}.tgz`, "package"], { cwd: folder });
    versions[version] = { name, version, dist: { tarball: `${registry}/${version}.tgz` } };

    const dependencies = { [name]: version };
    const packages = { "": { dependencies }, [`node_modules/${name}`]: { version } };
    putFile(join(folder, "package.json"), JSON.stringify({ dependencies }));
    putFile(join(folder, "package-lock.json"), JSON.stringify({ lockfileVersion: 3, packages }));
    // Must not be a synchronous call: the registry answers from this very process, and blocking it
    // would leave npm waiting for ever.
    await promisify(execFile)(process.execPath, ["--input-type=module", "-e", script], { cwd: folder, env });
    expect(readFileSync(join(folder, `node_modules/${name}/package.json`), "utf8")).toContain(version);
  }
});
