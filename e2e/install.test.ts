import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";

test("packages that npm has left unfinished without an error are installed anew by the next start", () => {
  const folder = createTestFolder();
  const npm = putFile(join(folder, "npm-cli.js"), 'require("node:fs").mkdirSync("node_modules", { recursive: true });');
  const script = `import { install } from "${pathToFileURL("scripts/install.mjs")}"; await install();`;
  for (const start of ["the first start", "the next start"]) {
    const { stderr } = spawnSync(process.execPath, ["--input-type=module", "-e", script], {
      cwd: folder,
      encoding: "utf8",
      env: { ...process.env, npm_execpath: npm, LC_ALL: "C" },
    });
    expect(stderr, start).toContain("Plivora could not be installed");
  }
});
