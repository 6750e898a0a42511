import { stat } from "node:fs/promises";
import { extname, resolve } from "node:path";
import { EXT_MAP } from "../../common/asset-types.ts";
import type { ChosenFile } from "../../common/desktop-records.ts";
import { isPlainRecord } from "../../common/exact-record.ts";
import type { LocalImportRequest } from "./local-import-request.ts";

/** Programs, which no library needs, and packages, which have an import of their own. */
const REFUSED_EXTENSIONS = ["", "exe", "bat", "cmd", "sh", "ps1", "msi", "dll", "com", "productpack"];

const fileIsGone = () => new Error("A selected file is no longer available.");
const notAFile = () => new Error("Only regular files can use the file import picker.");
const fileChanged = () => new Error("A selected file changed before import. Select it again.");
const typeRefused = () => new Error("This file type must use its dedicated import flow or is not allowed.");
const typeUnknown = (extension: string) =>
  Object.assign(
    new Error(`.${extension} is not supported yet. Keep the original file and choose a supported format.`),
    { code: "IMPORT_FORMAT_UNSUPPORTED" },
  );

/** Looks at each file, and fails when one of them can't be imported. In "attach" mode they become one project. */
export async function examineChosenFiles(
  files: readonly unknown[],
  { mode }: Pick<LocalImportRequest, "mode">,
): Promise<ChosenFile[]> {
  const records = files.map((file) => (isPlainRecord(file) ? file : {}));
  const hasGltf = records.some(({ name }) => /\.gltf$/i.test(String(name)));
  // The ending says nothing, but beside a glTF model it is where the model keeps its meshes.
  const isKnown = (extension: string) =>
    Boolean(EXT_MAP[extension]) || (extension === "bin" && mode === "attach" && hasGltf);
  const examined: ChosenFile[] = [];
  for (const record of records) examined.push(await examine(record, isKnown));
  return examined;
}

async function examine(
  { path, name, size }: Record<string, unknown>,
  isKnown: (extension: string) => boolean,
): Promise<ChosenFile> {
  if (typeof path !== "string" || typeof name !== "string" || !path || !name) throw fileIsGone();
  const file = { path: resolve(path), name, size: Number(size) };
  const found = await stat(file.path);
  if (!found.isFile()) throw notAFile();
  if (found.size !== file.size) throw fileChanged();
  const extension = extname(name).slice(1).toLowerCase();
  if (REFUSED_EXTENSIONS.includes(extension)) throw typeRefused();
  if (!isKnown(extension)) throw typeUnknown(extension);
  return file;
}
