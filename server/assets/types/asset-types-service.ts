import type { Database } from "better-sqlite3";
import { ALL_ASSET_TYPES, type AssetType, EXT_MAP } from "../../../common/asset-types.ts";
import { askLibrary } from "../library-questions.ts";

export interface AssetTypeList {
  types: { type: AssetType; extensions: string[]; count: number }[];
}

export type AssetTypesService = ReturnType<typeof createAssetTypesService>;

/** Lists every asset type with its extensions and the number of its assets outside the trash. */
export function createAssetTypesService({ db }: { db: Database }) {
  if (typeof db?.prepare !== "function") throw new TypeError("Asset Type Service requires a database adapter.");
  return Object.freeze({ listAssetTypes });

  async function listAssetTypes(): Promise<AssetTypeList> {
    const counted = await askLibrary(db, "countAssetTypes");
    const counts = new Map(counted.map(({ value, cnt }) => [value, cnt]));
    return {
      types: ALL_ASSET_TYPES.map((type) => ({ type, extensions: extensionsOf(type), count: counts.get(type) ?? 0 })),
    };
  }
}

function extensionsOf(type: AssetType): string[] {
  const extensions = Object.keys(EXT_MAP).filter((extension) => EXT_MAP[extension] === type);
  return extensions.sort();
}
