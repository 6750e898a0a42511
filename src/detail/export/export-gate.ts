import type { Asset } from "../../shell/assets/library-records.ts";

/** Checks a product before its package is written; false cancels the export. */
type ExportGate = (product: Asset) => Promise<boolean>;

let gate: ExportGate | null = null;

/** Takes the place of the gate before; gives the way to remove this one. */
export function registerExportGate(given: ExportGate): () => void {
  gate = given;
  return () => {
    if (gate === given) gate = null;
  };
}

export async function passesExportGate(product: Asset): Promise<boolean> {
  return gate === null || (await gate(product)) !== false;
}
