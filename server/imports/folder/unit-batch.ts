import type { Database } from "better-sqlite3";
import { storeStagedAssets } from "../../assets/unfinished-assets.ts";
import { syncStoredRows } from "../../db/stored-rows.ts";
import { createTurnTaking } from "../../db/turn-taking.ts";
import { failedUnit, type PreparedUnit, type UnitAsset } from "./folder-unit-import.ts";
import type { ParallelImports } from "./parallel-imports.ts";

/** Larger batches would gain little, and keep others from writing to the library. */
const MAX_UNITS = 32;
/** Everybody waits while the folders get their names, and a slow disk takes long for each. */
const MAX_STORING_MS = 100;
/** Nobody has to wait longer to see that a unit is there. */
const MAX_DELAY_MS = 100;

export type UnitBatch = ReturnType<typeof createUnitBatch>;

/**
 * Gathers the units of an import and stores those together that come shortly after one another: a transaction for each
 * asset would take far longer than to copy a small file. A unit counts only once it is stored, and so do all before it.
 */
export function createUnitBatch(
  db: Database,
  otherImports: Pick<ParallelImports, "haveBrought" | "storeOwn">,
  onStored: (units: readonly PreparedUnit[]) => void,
) {
  const giveWay = createTurnTaking();
  let waiting: PreparedUnit[] = [];
  let maxUnits = MAX_UNITS;
  let lastStoredAt = Number.NEGATIVE_INFINITY;
  let timer: NodeJS.Timeout | undefined;
  const stored: UnitAsset[] = [];
  return { add, store, settle };

  function add(unit: PreparedUnit): void {
    waiting.push(unit);
    const delayMs = lastStoredAt + MAX_DELAY_MS - performance.now();
    if (waiting.length >= maxUnits || delayMs <= 0) store();
    else timer ??= setTimeout(store, delayMs); // the next unit may take hours
  }

  /** Never throws: what goes wrong is told of the units. */
  function store(): void {
    clearTimeout(timer);
    timer = undefined;
    if (waiting.length === 0) return;
    const units = waiting.map(leaveOutKnown);
    waiting = [];
    const assets = units.flatMap(({ asset }) => asset ?? []);
    const startedAt = performance.now();
    const failures = assets.length > 0 ? otherImports.storeOwn(() => storeAssets(assets)) : null;
    const storingMs = performance.now() - startedAt;
    if (assets.length > 0) maxUnits = Math.min(MAX_UNITS, Math.ceil((MAX_STORING_MS * assets.length) / storingMs));
    onStored(
      units.map((unit) => {
        const failure = unit.asset && failures?.get(unit.asset);
        return failure ? failedUnit(unit, failure) : unit;
      }),
    );
    lastStoredAt = performance.now();
  }

  function storeAssets(assets: readonly UnitAsset[]): Map<UnitAsset, Error> {
    return storeStagedAssets(db, assets, (asset) => stored.push(asset));
  }

  /** Nothing can come in between this look and the rows. */
  function leaveOutKnown(unit: PreparedUnit): PreparedUnit {
    if (!unit.asset || !otherImports.haveBrought(unit.asset.stored)) return unit;
    unit.asset.close();
    return { ...unit, asset: undefined, isOutrun: true };
  }

  /**
   * Waits until the rows are on the disk. A power failure could take them back until then, and only the notes, which go now,
   * would lead to the files.
   */
  async function settle(): Promise<void> {
    if (stored.length === 0) return; // a folder that is there already needs no wait
    const assets = stored.splice(0);
    await syncStoredRows(db);
    for (const { close } of assets) {
      await giveWay();
      close();
    }
  }
}
