// Puts together what the program's users can read about it: the texts at the top of the project, and the licences of all
// packages that run with it.
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const DOCUMENTS = ["PRIVACY.md", "SUPPORT.md", "LOCAL-DATA.md", "LICENSE"];
const LICENSE_FILE = /^(licen[cs]e|copying|notice|third.?party)/i;

export function gatherDocuments() {
  mkdirSync("dist/legal", { recursive: true });
  for (const name of DOCUMENTS) if (existsSync(name)) copyFileSync(name, join("dist/legal", name));
  mkdirSync("dist/licenses", { recursive: true });
  const packages = installedPackages();
  for (const { folder, file, about } of packages) {
    const texts = readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isFile() && LICENSE_FILE.test(entry.name))
      .map(({ name }) => readFileSync(join(folder, name), "utf8"));
    writeFileSync(join("dist/licenses", file), [about, ...texts].join("\n\n----------\n\n"));
  }
  const list = packages.map(({ about }) => about.replaceAll("\n", "  "));
  const head =
    "Plivora runs with these packages. Each has a file here; its source code lies at the address beside it.\n\n";
  writeFileSync("dist/licenses/PACKAGES.txt", `${head}${list.join("\n")}\n`);
}

/** Those that only the development needs are left out, and those for other systems aren't there. */
function installedPackages() {
  const { packages } = JSON.parse(readFileSync("package-lock.json", "utf8"));
  return Object.keys(packages)
    .filter((folder) => folder && !packages[folder].dev && existsSync(join(folder, "package.json")))
    .map((folder) => {
      const { name, version, license, homepage, repository } = JSON.parse(
        readFileSync(join(folder, "package.json"), "utf8"),
      );
      const terms = typeof license === "string" ? license : (license?.type ?? "see below");
      const source = repository?.url ?? repository ?? homepage ?? `the package ${name} of the npm registry`;
      return {
        folder,
        file: `${`${name}-${version}`.replace(/[^\w.-]+/g, "_")}.txt`,
        about: [`${name} ${version}`, `License: ${terms}`, `Source: ${source}`].join("\n"),
      };
    });
}
