/*
 * Reads what a slicer has noted in a 3MF package, with patterns rather than an XML parser. The
 * text is cut into plates first, and each plate is then read on its own, so that equal keys of
 * different plates don't mix. Numbers that are missing or unreadable become 0.
 */
import type { Archive } from "../../files/archive-reader.ts";
import { tagPattern } from "../../formats/xml-scan.ts";

/** What a slicer has noted in a 3MF package about the plates that it has sliced. */
export interface SliceMetadata {
  /** Its name and version. */
  slicer: string | null;
  printer?: string;
  /**
   * Never empty, since a text without a complete plate gives null instead.
   */
  plates: Plate[];
}

interface Plate {
  /** The seconds that printing takes. */
  prediction: number;
  /** In grams. */
  weight: number;
  supportUsed: boolean;
  printerModelId?: string;
  filaments: Filament[];
}

export interface Filament {
  type: string;
  color: string | null;
  /** In metres. */
  used_m: number;
  used_g: number;
}

const MAX_TEXT_BYTES = 16 * 1024 * 1024;
const PLATE_START = "<plate>";
const PLATE_END = "</plate>";

/** Null when nothing was sliced. */
export function parseSliceInfo(archive: Archive): SliceMetadata | null {
  try {
    const entry = archive.find("Metadata/slice_info.config");
    return entry ? readSliceInfo(entry.read(MAX_TEXT_BYTES).toString("utf8")) : null;
  } catch (error) {
    // A failure counts as no notes at all, so the caller can go on with the mesh.
    console.warn("[model-analyzer] slice_info解析失败:", (error as Error).message);
    return null;
  }
}

function readSliceInfo(text: string): SliceMetadata | null {
  const plates = splitPlates(text).map(readPlate);
  if (plates.length === 0) return null;
  const header = readPairs(text, "header_item");
  const name = header.get("X-BBL-Client-Type");
  // Without a version, trim removes the space that is left after the name.
  const slicer = name ? `${name} ${header.get("X-BBL-Client-Version") ?? ""}`.trim() : null;
  return { slicer, printer: plates[0]!.printerModelId, plates };
}

function splitPlates(text: string): string[] {
  const plates: string[] = [];
  for (let start = text.indexOf(PLATE_START); start >= 0; ) {
    const end = text.indexOf(PLATE_END, start);
    // An unclosed plate ends the search. Going on with -1 would search from the beginning again
    // and never finish.
    if (end < 0) break;
    plates.push(text.slice(start, end));
    start = text.indexOf(PLATE_START, end);
  }
  return plates;
}

function readPlate(text: string): Plate {
  const metadata = readPairs(text, "metadata");
  return {
    prediction: Number.parseInt(metadata.get("prediction") ?? "", 10) || 0,
    weight: Number.parseFloat(metadata.get("weight") ?? "") || 0,
    supportUsed: metadata.get("support_used") === "true",
    printerModelId: metadata.get("printer_model_id"),
    filaments: [...text.matchAll(tagPattern("filament"))]
      .filter(([, attributes]) => attributes!.endsWith("/"))
      .map(([, attributes]) => readFilament(attributes!)),
  };
}

function readFilament(attributes: string): Filament {
  // The lookbehind keeps a name from matching the end of a longer one, as "type" would in
  // "filament_type". An empty value counts as missing.
  const attribute = (name: string) => new RegExp(`(?<!\\w)${name}="([^"]+)"`).exec(attributes)?.[1];
  return {
    type: attribute("type") ?? "UNKNOWN",
    color: attribute("color") ?? null,
    used_m: Number.parseFloat(attribute("used_m") ?? "") || 0,
    used_g: Number.parseFloat(attribute("used_g") ?? "") || 0,
  };
}

/** The settings that stand in tags of that name, which have a key, a value and nothing else. */
function readPairs(text: string, tag: string): Map<string, string> {
  // The key must come before the value, and neither may be empty.
  const pairs = text.matchAll(new RegExp(`<${tag}\\s+key="([^"]+)"\\s+value="([^"]+)"\\s*/>`, "g"));
  // Where a key stands twice, the last value wins.
  return new Map([...pairs].map(([, key, value]) => [key!, value!]));
}
