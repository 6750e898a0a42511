/*
 * Checks that tagging the whole library reloads it only when the server reports changed assets,
 * with a stubbed `fetch` and a mock in place of the reload.
 */
import { expect, test, vi } from "vitest";
import { standBy } from "../shell/app-context.ts";
import { initAiTags } from "./ai-tags.ts";

test("the library is read again when assets got tags by themselves, and only then", async () => {
  const fetchModels = vi.fn(async () => {});
  initAiTags({ ...standBy, fetchModels });
  for (const changed of [0, 2]) {
    vi.stubGlobal("fetch", async () => Response.json({ success: true, changed }));
    await window.runAutoClassify?.();
    // The mock is not reset between rounds, so the count is a running total: 0 after the first, 1
    // after the second.
    expect(fetchModels).toHaveBeenCalledTimes(changed > 0 ? 1 : 0);
  }
});
