import { expect, test, vi } from "vitest";
import { emptyTrash } from "./trash.ts";

vi.mock("../shell/overlays/dialogs.ts", () => ({ confirmDialog: async () => true }));

test("who empties the trash is told what stays in it", async () => {
  vi.stubGlobal("fetch", async () => Response.json({ success: true, count: 7, filesFailedToDelete: 2 }));
  await emptyTrash();
  expect(document.getElementById("app-toast")?.textContent).toMatch(/^2 assets stay in the trash/);
});
