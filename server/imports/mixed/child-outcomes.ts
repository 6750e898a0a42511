import type { ImportItem, ImportPlan, ImportReceipt, ImportReceiptItem } from "../../../common/import-contracts.ts";

/** The units that a mixed run has planned for one of its sources, in plan order. */
export function itemsOfSource(parentPlan: ImportPlan, sourceRef: string): ImportItem[] {
  return parentPlan.items.filter((item) => item.sourceRef === sourceRef);
}

/**
 * The outcomes of a child import as outcomes of the mixed run that it belongs to. The child has planned its units in the
 * same order as the mixed run, so the plans tell which belong together; a receipt may leave units out.
 */
export function mapChildReceiptToMixedSource(
  parentPlan: ImportPlan,
  sourceRef: string,
  childPlan: ImportPlan,
  childReceipt: ImportReceipt,
): ImportReceiptItem[] {
  const parentItems = itemsOfSource(parentPlan, sourceRef);
  const parentOf = new Map(childPlan.items.map((item, position) => [item.key, parentItems[position]]));
  return childReceipt.items.flatMap((outcome) => {
    const parent = parentOf.get(outcome.itemId);
    return parent ? [{ ...outcome, itemId: parent.key, name: outcome.name || parent.displayName }] : [];
  });
}
