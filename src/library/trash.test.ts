import { expect, test, vi } from "vitest";
import { STORAGE_DISK_GONE } from "../../common/storage-disk-gone.ts";
import { translate } from "../shell/i18n.ts";
import { emptyTrash } from "./trash.ts";

vi.mock("../shell/overlays/dialogs.ts", () => ({ confirmDialog: async () => true }));

test("who empties the trash is told what stays in it", async () => {
  vi.stubGlobal("fetch", async () => Response.json({ success: true, count: 7, filesFailedToDelete: 2 }));
  await emptyTrash();
  expect(document.getElementById("app-toast")?.textContent).toMatch(/^2 assets stay in the trash/);
});

test("who can't empty it, since its disk is gone, is told so in words of the page", async () => {
  vi.stubGlobal("fetch", async () => Response.json({ error: STORAGE_DISK_GONE }, { status: 503 }));
  await emptyTrash();
  expect(document.getElementById("app-toast")?.textContent).toBe(translate("settings.storageDiskGone"));
});
