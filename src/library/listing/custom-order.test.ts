import { expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { reorderAssets } from "./custom-order.ts";

const toAsset = (id: string): Asset => ({ id, name: id, tags: [] });

const moves = [
  { from: "c", to: "a", shown: ["c", "a"], order: ["c", "a", "b", "d"] },
  { from: "a", to: "c", shown: ["c", "a"], order: ["b", "c", "a", "d"] },
  { from: "a", to: "elsewhere", shown: ["a", "c"], order: undefined },
];
for (const { from, to, shown, order } of moves) {
  test(`${from} dropped on ${to} gives ${order?.join("") ?? "no new order"}, though only a and c are listed`, async () => {
    let models = ["a", "c"].map(toAsset);
    const setModels = (changed: Asset[]) => {
      models = changed;
    };
    const ask = vi.fn(async (_path: string, _options?: RequestInit) =>
      Response.json({ models: ["a", "b", "c", "d"].map(toAsset), pages: 1 }),
    );
    vi.stubGlobal("fetch", ask);
    const stored = reorderAssets(from, to, { ...standBy, getModels: () => models, setModels });
    expect(models.map(({ id }) => id)).toEqual(shown);
    await stored;
    const [path, options] = ask.mock.calls[1] ?? [];
    expect([path, options && JSON.parse(String(options.body)).ids]).toEqual([order && "/api/models/reorder", order]);
  });
}
