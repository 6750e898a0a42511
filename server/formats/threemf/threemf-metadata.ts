/*
 * Collects the facts a 3MF file states about itself: unit, title and materials from the model, the
 * printer from settings files, the weight from the slicer's notes. The archive comes from the ZIP
 * cache, and its entries are searched as text with patterns instead of being parsed as XML. A fact
 * that isn't found is left out of the record, and an error in any step empties the whole record.
 */
import { getAttr, tagPattern, unescapeXml } from "../xml-scan.ts";
import { type CachedArchive, getCachedZip } from "../zip-cache.ts";

interface ThreeMfMetadata {
  unit?: string;
  modelTitle?: string;
  materials?: { name: string; color: string }[];
  printerModel?: string;
  /** What all plates of a sliced project weigh together. */
  estimatedWeightG?: number;
}

const MAX_TEXT_BYTES = 256 * 1024 * 1024;

/** What a 3MF file says of itself; an empty record when it can't be read. */
export async function extract3mfMetadata(filePath: string): Promise<ThreeMfMetadata> {
  try {
    const zip = await getCachedZip(filePath);
    // The usual path wins; otherwise the first entry that ends in .model is taken.
    const model = zip.find("3D/3dmodel.model") ?? zip.entries.find(({ name }) => name.endsWith(".model"));
    if (!model) return {};
    const facts = {
      ...readModelFacts(await readText(model)),
      printerModel: await findPrinterModel(zip),
      estimatedWeightG: await findWeight(zip),
    };
    // Drops the keys without a value, so callers find a fact either present or absent.
    return Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined));
  } catch {
    return {};
  }
}

async function readText(entry: CachedArchive["entries"][number]): Promise<string> {
  return (await entry.read(MAX_TEXT_BYTES)).toString("utf8");
}

function readModelFacts(text: string): ThreeMfMetadata {
  const title = /<metadata\s[^<>]*\bname="title"[^<>]*>([^<]*)/i.exec(text)?.[1];
  const materials = [...text.matchAll(tagPattern("base"))].flatMap(([, attributes]) => {
    // Both attributes must be there and not empty, with the name before the colour; other base
    // tags are skipped.
    const [, name, color] = /\sname="([^"]*)".*?\sdisplaycolor="([^"]*)"/s.exec(attributes!) ?? [];
    return name && color ? [{ name: unescapeXml(name), color }] : [];
  });
  return {
    unit: /\sunit="([^"]*)"/.exec(text)?.[1],
    modelTitle: title && unescapeXml(title).trim(),
    materials: materials.length > 0 ? materials : undefined,
  };
}

/** Of several settings files, the last that names a printer counts. */
async function findPrinterModel(zip: CachedArchive): Promise<string | undefined> {
  let printerModel: string | undefined;
  for (const entry of zip.entries) {
    if (!entry.name.includes("Auxiliaries") && !entry.name.includes("Metadata/model_settings")) continue;
    // A file that names no printer keeps the one found before it.
    printerModel = /"printer_model_id"\s*:\s*"([^"]*)"/.exec(await readText(entry))?.[1] ?? printerModel;
  }
  return printerModel;
}

/** Slicers note the weight of each plate when they have sliced it. */
async function findWeight(zip: CachedArchive): Promise<number | undefined> {
  const sliceInfo = zip.find("Metadata/slice_info.config");
  if (!sliceInfo) return undefined;
  const weights = [...(await readText(sliceInfo)).matchAll(tagPattern("metadata"))]
    .filter(([, attributes]) => getAttr(attributes!, "key") === "weight")
    .map(([, attributes]) => Number.parseFloat(getAttr(attributes!, "value") ?? ""))
    .filter(Number.isFinite);
  // No usable weight gives undefined rather than 0, so an unsliced project doesn't seem to weigh
  // nothing.
  return weights.length > 0 ? weights.reduce((sum, weight) => sum + weight, 0) : undefined;
}
