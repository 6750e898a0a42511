import { setImmediate as nextTurn } from "node:timers/promises";
import { type Archive, openLargeArchive, type StreamedEntry } from "../../files/archive-reader.ts";
import { getAttr, unescapeXml } from "../../formats/xml-scan.ts";

type Package = Archive<Promise<Buffer>, StreamedEntry>;

/** What a 3MF file says of itself, in the form in which an asset keeps it. */
export interface ThreeMfDescription {
  tags: string[];
  notes: string;
}

/** What a model says of itself stands before its meshes, which may be any size. */
const MAX_TEXT_BYTES = 64 * 1024 * 1024;
const BYTES_PER_TURN = 1024 * 1024;
/** An element that begins near the end of a turn is read to here beyond it. */
const MAX_ELEMENT_BYTES = 64 * 1024;
const MAX_SETTINGS_BYTES = 4 * 1024 * 1024;

/** A material of the model, or a fact about it whose first attribute is the name. */
const DESCRIBING_ELEMENT = /<base\s([^<>]*)>|<metadata\s+name="([^"<>]*)"[^<>]*>([^<]*)<\/metadata>/g;

/** Throws when the file can't be read. */
export async function read3mfDescription(path: string): Promise<ThreeMfDescription> {
  const archive = await openLargeArchive(path);
  const description = await readModel(archive);
  if (!description.notes) description.notes = await readPrinter(archive);
  return description;
}

async function readModel({ entries, find }: Package): Promise<ThreeMfDescription> {
  const description = { tags: [], notes: "" };
  const model = find("3D/3dmodel.model") ?? entries.find(({ name }) => name.endsWith(".model"));
  const text = model ? await readStart(model) : Buffer.alloc(0);
  for (let start = 0; start < text.length; start += BYTES_PER_TURN) {
    // Each byte as one character: a piece may begin and end within a letter.
    const piece = text.toString("latin1", start, start + BYTES_PER_TURN + MAX_ELEMENT_BYTES);
    for (const { 1: material, 2: name, 3: value, index } of piece.matchAll(DESCRIBING_ELEMENT)) {
      if (index >= BYTES_PER_TURN) break;
      if (material !== undefined) addTags(description, [getAttr(decode(material), "name") ?? ""]);
      else noteFact(description, name!.toLowerCase(), decode(value!).trim());
    }
    await nextTurn(); // meshes have a hundred megabytes of text
  }
  return description;
}

async function readStart(model: StreamedEntry): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let bytes = 0;
  for await (const piece of model.stream()) {
    pieces.push(piece);
    bytes += piece.length;
    if (bytes >= MAX_TEXT_BYTES) break;
  }
  return Buffer.concat(pieces);
}

function noteFact(description: ThreeMfDescription, name: string, text: string): void {
  if (name === "creator" || name === "author") description.notes ||= text && `作者：${text}`;
  else if (name === "description") description.notes ||= text;
  else if (name === "keywords") addTags(description, text.split(/[,;、]/));
}

function addTags({ tags }: ThreeMfDescription, names: readonly string[]): void {
  tags.push(...names.map((name) => name.trim()).filter((name) => name !== ""));
}

/** The printer that the file was sliced for. */
async function readPrinter({ entries }: Package): Promise<string> {
  const settings = entries.filter(({ name }) => name.includes("Auxiliaries") || name.includes("model_settings"));
  for (const entry of settings) {
    if (entry.expandedBytes > MAX_SETTINGS_BYTES) continue; // pictures lie there too
    const text = (await entry.read(MAX_SETTINGS_BYTES)).toString("utf8");
    const [, printer] = /"printer_model_id"\s*:\s*"([^"]*)"/.exec(text) ?? [];
    if (printer) return `打印机：${printer}`;
  }
  return "";
}

function decode(latin1: string): string {
  return unescapeXml(Buffer.from(latin1, "latin1").toString("utf8"));
}
