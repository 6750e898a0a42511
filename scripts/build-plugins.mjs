// Makes a package of each built-in plug-in. A package is served alone, so what several share goes into each of them.
import { cpSync, existsSync, mkdirSync, readdirSync } from "node:fs";
import { build } from "vite";

const PLUGINS = "renderer-plugins";
const PACKAGES = "dist/renderer-plugins";

mkdirSync(PACKAGES, { recursive: true }); // even without any plug-in
if (existsSync(PLUGINS)) {
  const isPlugin = (/** @type {string} */ name) => existsSync(`${PLUGINS}/${name}/manifest.json`);
  await Promise.all(readdirSync(PLUGINS).filter(isPlugin).map(pack));
}

async function pack(/** @type {string} */ name) {
  const folder = `${PLUGINS}/${name}`;
  const outDir = `${PACKAGES}/${name}`;
  await build({
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    build: {
      outDir,
      target: "es2023",
      minify: false,
      lib: { entry: `${folder}/index.ts`, formats: ["es"], fileName: () => "index.js" },
    },
  });
  const isNoSource = (/** @type {string} */ path) => !/\.ts$|[\\/]\./.test(path);
  cpSync(folder, outDir, { recursive: true, filter: isNoSource });
}
