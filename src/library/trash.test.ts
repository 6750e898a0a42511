import { expect, test, vi } from "vitest";
import { STORAGE_DISK_GONE } from "../../common/storage-disk-gone.ts";
import { standBy } from "../shell/app-context.ts";
import { translate } from "../shell/i18n.ts";
import { emptyTrash, initTrash, purgeFromTrash } from "./trash.ts";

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

const removals = [
  { name: "the trash is emptied", remove: emptyTrash },
  { name: "an asset is deleted for good", remove: () => purgeFromTrash("a", "a") },
];
for (const { name, remove } of removals) {
  test(`when ${name}, the panel closes if it shows what is gone, and only then`, async () => {
    vi.stubGlobal("fetch", async () => Response.json({ success: true }));
    const closeRightPanel = vi.fn();
    const getTrashModels = () => [{ id: "a", name: "a", tags: [] }];
    initTrash({ ...standBy, getTrashModels, getCurrentModelId: () => "kept", closeRightPanel });
    await remove();
    expect(closeRightPanel).not.toHaveBeenCalled();
    initTrash({ ...standBy, getTrashModels, getCurrentModelId: () => "a", closeRightPanel });
    await remove();
    expect(closeRightPanel).toHaveBeenCalledTimes(1);
  });
}
