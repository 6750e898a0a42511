import { oneAtATime } from "../../../common/one-at-a-time.ts";
import { apiClient } from "../../shell/api.ts";
import type { AppContext } from "../../shell/app-context.ts";
import { applySort } from "../view/view-settings.ts";
import { moveTo } from "./list-order.ts";
import { readAllModels } from "./read-models.ts";

type Context = Pick<AppContext, "getModels" | "setModels" | "renderLibrary" | "fetchModels">;

/** Each move starts from the order that the one before it has left. */
const storeInTurn = oneAtATime();
const carryInTurn = oneAtATime();
let moveCount = 0;
/** Until then an answer that was under way may still show an older order. */
let lastShown = Promise.resolve();

/** Puts an asset where another one stands in the custom order. */
export function reorderAssets(draggedId: string, targetId: string, app: Context): Promise<void> {
  const shown = moveAndShow(draggedId, targetId, app);
  lastShown = shown.catch(() => {});
  return shown;
}

async function moveAndShow(draggedId: string, targetId: string, app: Context): Promise<void> {
  const listed = moveTo(app.getModels(), draggedId, targetId);
  if (!listed) return;
  applySort("order_asc");
  app.setModels(listed); // in a large library the rest takes a while
  app.renderLibrary();
  const move = ++moveCount;
  try {
    await storeInTurn(() => storeMove(draggedId, targetId));
  } finally {
    if (move === moveCount) await app.fetchModels(); // earlier it would take back what the next one shows
  }
}

/** Moves an asset a few places along the list. A step counts from where the one before it has left the asset. */
export function carryAsset(id: string, places: number, app: Context): Promise<void> {
  return carryInTurn(async () => {
    await lastShown;
    const listed = app.getModels();
    const target = listed[listed.findIndex((asset) => asset.id === id) + places];
    if (target) await reorderAssets(id, target.id, app);
  });
}

/** One order holds for the whole library: assets left out here would keep old numbers and land somewhere between. */
async function storeMove(draggedId: string, targetId: string): Promise<void> {
  const order = moveTo(await readAllModels({ sort: "order_asc" }), draggedId, targetId);
  if (order) await apiClient.patch("/api/models/reorder", { ids: order.map(({ id }) => id) });
}
