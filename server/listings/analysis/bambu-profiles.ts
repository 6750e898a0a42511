import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { isPlainRecord, type UnknownRecord } from "../../../common/exact-record.ts";
import { densityOf, MATERIAL_DENSITY, type MaterialType } from "./materials.ts";

/** How Bambu Studio prints. Lengths are in millimetres. */
interface ProcessSettings {
  wallLoops: number;
  lineWidth: number;
  wallThickness: number;
  /** Which part of the inside is filled. */
  sparseInfillDensity: number;
  layerHeight: number;
  topShellLayers: number;
  bottomShellLayers: number;
  topShellThickness: number;
  bottomShellThickness: number;
  nozzleDiameter: number;
}

interface Material {
  type: MaterialType;
  density: number;
  color?: string | null;
  filamentType?: unknown;
  source?: "bambu";
}

export interface InstalledProfile extends ProcessSettings {
  source: "bambu";
  material: Material;
  bambuPath: string;
  processName: string;
}

export type BambuProfile =
  | InstalledProfile
  | (ProcessSettings & { source: "bambu_fallback"; bambuPath: string })
  | (ProcessSettings & { source: "default"; material: Material });

const BAMBU_PATHS = [
  "C:\\Program Files\\Bambu Studio",
  "D:\\Program Files\\Bambu Studio",
  "C:\\Program Files (x86)\\Bambu Studio",
];
const PROCESS_FOLDER = "resources/profiles/BBL/process";
const FILAMENT_FOLDER = "resources/profiles/BBL/filament";
const BASE_PROCESS = "fdm_process_common";

const DEFAULT_PROFILE: ProcessSettings = {
  wallLoops: 2,
  lineWidth: 0.42,
  wallThickness: 0.84,
  sparseInfillDensity: 0.15,
  layerHeight: 0.2,
  topShellLayers: 3,
  bottomShellLayers: 3,
  topShellThickness: 0.8,
  bottomShellThickness: 0.6,
  nozzleDiameter: 0.4,
};
const DEFAULT_MATERIAL: Material = { type: "PLA", density: MATERIAL_DENSITY.PLA };

/** What a profile says of itself; its settings are the other keys. */
const OWN_KEYS = new Set([
  "type",
  "name",
  "inherits",
  "from",
  "setting_id",
  "instantiation",
  "description",
  "compatible_printers",
]);

/** The first that is found counts; in a list of types the whole entry must agree. */
const MATERIAL_KEYWORDS: readonly [MaterialType, readonly string[]][] = [
  ["PLA", ["PLA", "pla"]],
  ["PETG", ["PETG", "petg"]],
  ["ABS", ["ABS", "abs"]],
  ["ASA", ["ASA", "asa"]],
  ["TPU", ["TPU", "tpu", "flexible"]],
  ["PA", ["PA", "Nylon", "nylon", "PA-CF", "PA-GF"]],
  ["PC", ["PC", "Polycarbonate"]],
  ["PVA", ["PVA", "Support", "support"]],
  ["HIPS", ["HIPS"]],
];

/** The folder of the installed Bambu Studio. */
function detectBambuStudio(): string | null {
  return BAMBU_PATHS.find((folder) => existsSync(join(folder, "bambu-studio.exe"))) ?? null;
}

/** The settings of the installed Bambu Studio, and common ones where it isn't installed or can't be read. */
export function loadBambuProfile(
  processName = "0.20mm Standard @BBL A1",
  filamentName = "Bambu PLA Basic @BBL A1",
  bambuPath = detectBambuStudio(),
): BambuProfile {
  if (!bambuPath) return { ...DEFAULT_PROFILE, source: "default", material: DEFAULT_MATERIAL };
  const process = readProcessProfile(join(bambuPath, PROCESS_FOLDER), processName);
  if (process.size === 0) return { ...DEFAULT_PROFILE, source: "bambu_fallback", bambuPath };
  return {
    ...toSettings(process),
    source: "bambu",
    material: readFilamentProfile(join(bambuPath, FILAMENT_FOLDER), filamentName),
    bambuPath,
    processName,
  };
}

/** The names of the usual process profiles. */
export function listProcessProfiles(bambuPath = detectBambuStudio()): string[] {
  if (!bambuPath) return [];
  try {
    return readdirSync(join(bambuPath, PROCESS_FOLDER))
      .filter((file) => file.endsWith(".json") && !file.startsWith("fdm_"))
      .map((file) => file.slice(0, -".json".length))
      .filter((name) => name.includes("0.20mm") || name.includes("Standard"))
      .sort();
  } catch {
    return []; // an installation without profiles has none to offer
  }
}

/** The keys of a profile over those of the profiles that it inherits from, and of the base profile below all. */
function readProcessProfile(folder: string, name: string): Map<string, unknown> {
  const visited = new Set<string>();
  const own = readChain(name);
  return new Map([...readChain(BASE_PROCESS), ...own]);

  function readChain(profileName: string): [string, unknown][] {
    if (visited.has(profileName)) return [];
    visited.add(profileName);
    const profile = readProfile(folder, profileName);
    const parent = typeof profile.inherits === "string" && profile.inherits ? readChain(profile.inherits) : [];
    return [...parent, ...Object.entries(profile).filter(([key]) => !OWN_KEYS.has(key))];
  }
}

/** An empty record when there is no such profile, or none that can be read. */
function readProfile(folder: string, name: string): UnknownRecord {
  const path = join(folder, `${name}.json`);
  if (!existsSync(path)) return {};
  try {
    const profile: unknown = JSON.parse(readFileSync(path, "utf8"));
    return isPlainRecord(profile) ? profile : {};
  } catch (error) {
    console.warn(`[bambu-profiles] 读取 ${name} 失败:`, (error as Error).message);
    return {};
  }
}

function toSettings(process: ReadonlyMap<string, unknown>): ProcessSettings {
  const wallLoops = wholeNumber("wall_loops") || DEFAULT_PROFILE.wallLoops;
  const lineWidth = number("line_width") || number("outer_wall_line_width") || DEFAULT_PROFILE.lineWidth;
  const infill = firstOf(process.get("sparse_infill_density"));
  const infillPercent = typeof infill === "string" ? Number.parseFloat(infill) : Number.NaN;
  return {
    wallLoops,
    lineWidth,
    wallThickness: wallLoops * lineWidth,
    sparseInfillDensity: Number.isNaN(infillPercent) ? DEFAULT_PROFILE.sparseInfillDensity : infillPercent / 100,
    layerHeight: number("layer_height") || DEFAULT_PROFILE.layerHeight,
    topShellLayers: wholeNumber("top_shell_layers") || DEFAULT_PROFILE.topShellLayers,
    bottomShellLayers: wholeNumber("bottom_shell_layers") || DEFAULT_PROFILE.bottomShellLayers,
    topShellThickness: number("top_shell_thickness") || DEFAULT_PROFILE.topShellThickness,
    bottomShellThickness: number("bottom_shell_thickness") || DEFAULT_PROFILE.bottomShellThickness,
    nozzleDiameter: number("nozzle_diameter") || DEFAULT_PROFILE.nozzleDiameter,
  };

  function number(key: string): number {
    return leadingNumber(process.get(key));
  }

  function wholeNumber(key: string): number {
    return Math.trunc(number(key));
  }
}

function readFilamentProfile(folder: string, name: string): Material {
  const profile = readProfile(folder, name);
  if (Object.keys(profile).length === 0) return DEFAULT_MATERIAL;
  const filamentType = profile.filament_type || name;
  const type = findMaterial(filamentType, name);
  const colour = firstOf(profile.default_filament_colour);
  return {
    type,
    density: leadingNumber(profile.filament_density) || densityOf(type),
    color: typeof colour === "string" ? colour : null,
    filamentType,
    source: "bambu",
  };
}

function findMaterial(filamentType: unknown, name: string): MaterialType {
  const types = typeof filamentType === "string" || Array.isArray(filamentType) ? filamentType : "";
  const found = MATERIAL_KEYWORDS.find(([, keywords]) =>
    keywords.some((keyword) => types.includes(keyword) || name.includes(keyword)),
  );
  return found?.[0] ?? "UNKNOWN";
}

/** Profiles write most values as a text in a list, one for each extruder. */
function firstOf(value: unknown): unknown {
  return Array.isArray(value) ? value[0] : value;
}

function leadingNumber(value: unknown): number {
  return Number.parseFloat(String(firstOf(value)));
}
