/*
 * Runs the grid against the library store and a small page, with the opening of details and the
 * refetch replaced by spies. Before each test the page, filters, selection and list are set up
 * again and drawn once, so a test starts from five cards. A test then changes `assets`, the scope
 * or the app's state and calls renderLibrary itself. Results are read partly from the cards and
 * partly from the store's selected ids, which may differ until the next drawing.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { createAppContext } from "../../shell/shared-state.ts";
import { libraryStore } from "../../shell/store.ts";
import { initLibraryActions } from "../library-actions.ts";
import { initTrash } from "../trash.ts";
import { initRenderLibrary, renderLibrary } from "./render-library.ts";

/**
 * Names serve as ids too, so the one that looks like markup also has to get through data-id
 * unharmed.
 */
const NAMES = ["Vase", "<b>Gear</b>", "Lamp", "Car", "Rook"];
const asset = (name: string, more: Partial<Asset> = {}): Asset => ({ id: name, name, tags: [], ...more });

/**
 * sortedFiltered reads this variable at every call, so giving it a new array and rendering again
 * is all it takes to change the list.
 */
let assets: Asset[];
const openDetailById = vi.fn(async () => true);
const fetchModels = vi.fn(async () => {});
const app = createAppContext(libraryStore, {
  ...standBy,
  openDetailById,
  fetchModels,
  renderLibrary,
  sortedFiltered: () => assets,
  toggleSelection: (id) => libraryStore.toggleSelect(id),
});

beforeEach(() => {
  document.body.innerHTML = `<h1 id="library-scope-label"></h1><p id="library-result-count"></p>
    <nav id="sidebar"></nav><div id="library-scroll-region"><div id="card-grid"></div></div>`;
  // The store and the app outlive a test; filters, selection and the beginning of a range would
  // carry over into the next one.
  libraryStore.resetFilters();
  libraryStore.clearSelection();
  app.setLastClickedId(null);
  assets = NAMES.map((name) => asset(name));
  // Forgets the recorded calls only, so that counts begin at zero; the spies go on answering.
  vi.clearAllMocks();
  initLibraryActions(app);
  initRenderLibrary(app);
  // initRenderLibrary has to come first, for its listener to hear the first models:changed. Until
  // then renderLibrary returns without drawing.
  libraryStore.setModels(assets);
  renderLibrary();
});

const card = (name: string) => document.querySelector<HTMLElement>(`.asset-card[data-id="${name}"]`)!;
/**
 * The event has to bubble, because the gestures are bound to the grid and not to the single card.
 */
const click = (name: string, keys: MouseEventInit = {}) =>
  card(name).dispatchEvent(new MouseEvent("click", { bubbles: true, ...keys }));
/**
 * Goes by the marks on the cards, in the order of the grid. An asset that is selected but not
 * listed doesn't turn up here.
 */
const selected = () => [...document.querySelectorAll<HTMLElement>(".asset-card.selected")].map((it) => it.dataset.id);

test("a click opens an asset; while anything is selected, clicks select", () => {
  click("Vase");
  expect(openDetailById).toHaveBeenCalledWith("Vase");
  expect(card("Vase").matches(".selected-preview")).toBe(true);
  // Ctrl begins the selection with Lamp, and from then on the plain click on Car adds to it. That
  // leaves the click on Vase as the one call of openDetailById.
  click("Lamp", { ctrlKey: true });
  click("Car");
  expect([...libraryStore.selectedIds]).toEqual(["Lamp", "Car"]);
  expect(openDetailById).toHaveBeenCalledTimes(1);
  renderLibrary();
  // A card that isn't selected lacks the attribute altogether, hence null and not "false".
  expect(["Lamp", "Vase"].map((name) => card(name).getAttribute("aria-pressed"))).toEqual(["true", null]);
});

test("a range goes by the list, and needs a beginning that is still listed", () => {
  click("Lamp");
  // Lamp was only opened, yet it begins the range: third to fifth place in the list gives Lamp,
  // Car and Rook.
  click("Rook", { shiftKey: true });
  expect(selected()).toEqual(["Lamp", "Car", "Rook"]);
  assets = assets.filter(({ id }) => id !== "Lamp");
  renderLibrary();
  click("Vase", { shiftKey: true });
  // Vase has reached the store but has no mark yet, since toggleSelection as given above leaves
  // the cards undrawn. Lamp has no card any more.
  expect(selected()).toEqual(["Car", "Rook"]);
  expect(libraryStore.selectedIds).toContain("Vase");
});

test("a card that is ticked begins the next range, not one that was opened before", () => {
  click("Rook");
  // Ticking makes Vase the beginning, so the range runs from the first to the third card. Had Rook
  // stayed the beginning, it would be Lamp, Car and Rook.
  card("Vase").querySelector<HTMLElement>("[data-action=select]")!.click();
  click("Lamp", { shiftKey: true });
  expect(selected()).toEqual(["Vase", "<b>Gear</b>", "Lamp"]);
});

test("Enter and Space on a card click it, with their modifiers, and nobody else gets the key", () => {
  // Without cancelable, preventDefault would have no effect and defaultPrevented would stay false.
  // Ctrl makes this a selecting click, so Vase ends up selected.
  const key = new KeyboardEvent("keydown", { key: " ", ctrlKey: true, bubbles: true, cancelable: true });
  card("Vase").dispatchEvent(key);
  expect(key.defaultPrevented).toBe(true);
  expect([...libraryStore.selectedIds]).toEqual(["Vase"]);
});

test("Enter on a card also leads into its details, once they are open; what only selects leads nowhere", async () => {
  const details = document.createElement("section");
  details.id = "detail-view";
  // A section takes the focus only with a tabindex.
  details.tabIndex = -1;
  document.body.append(details);
  // Also sets the current asset, which the plain spy would leave as it was, so that the details
  // count as open afterwards.
  openDetailById.mockImplementation(async () => {
    app.setCurrentModelId("Vase");
    return true;
  });
  const press = async (key: string, keys: KeyboardEventInit = {}) => {
    card("Vase").focus();
    card("Vase").dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...keys }));
    // One turn of the timers lets the pending promises finish before the focus is looked at.
    await new Promise((done) => setTimeout(done));
    return document.activeElement;
  };
  expect(await press(" ")).toBe(card("Vase"));
  expect(await press("Enter")).toBe(details);
  expect(await press("Enter", { ctrlKey: true })).toBe(card("Vase"));
  // The app is shared by all tests here, and the next drawing would still mark Vase as the open
  // one.
  app.setCurrentModelId(null);
});

test("Space is left to the card under the pointer while another one has the focus", () => {
  // dispatchEvent returns false once a listener has called preventDefault, so the negation means
  // that the card used the key.
  const isTaken = (key: string) =>
    !card("Vase").dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  // Bubbles up to the document, which is where bindHoverPreview listens for the pointer.
  card("Lamp").dispatchEvent(new Event("pointerover", { bubbles: true }));
  expect([isTaken(" "), openDetailById.mock.calls.length]).toEqual([false, 0]);
  expect(isTaken("Enter")).toBe(true);
  card("Vase").dispatchEvent(new Event("pointerover", { bubbles: true }));
  expect(isTaken(" ")).toBe(true);
});

test("names and tags are shown as they are written", () => {
  assets = [asset("<b>Gear</b>", { tags: ["<i>x</i>", "", "b", "c", "d"] })];
  renderLibrary();
  expect(document.querySelector(".asset-card .name")?.textContent).toBe("<b>Gear</b>");
  // Of five tags the empty one is dropped first and three are kept after that, so "d" is missing.
  // Cutting before dropping would leave only two.
  const tags = [...document.querySelectorAll(".card-tags span")].map((tag) => tag.textContent);
  expect(tags).toEqual(["<i>x</i>", "b", "c"]);
});

test("a cover that can't be loaded gives way to the first picture, then to the icon of its type", () => {
  const files = [{ name: "photo.png", localName: "photo.png", downloaded: true }];
  assets = [asset("Vase", { cover: "gone.png", files })];
  renderLibrary();
  const cover = card("Vase").querySelector("img")!;
  // Both errors go to the same element: the first merely exchanges its address, the second has it
  // replaced by the icon.
  cover.dispatchEvent(new Event("error"));
  expect(cover.src).toContain("/downloads/photo.png");
  cover.dispatchEvent(new Event("error"));
  expect(card("Vase").querySelector("img, .type")?.className).toBe("type");
});

test("the inbox's buttons decide about an asset; a tool that ran in vain is no success", async () => {
  libraryStore.setFilter({ scope: { type: "inbox", id: null } });
  renderLibrary();
  // The first answer succeeds as a request while the tool inside it failed; the notice has to go
  // by the inner result.
  const answers = [{ ok: true, result: { ok: false, error: "Asset not found" } }, { ok: true }, { ok: false }];
  const ask = vi.fn(async () => Response.json(answers.shift()));
  vi.stubGlobal("fetch", ask);
  const toast = () => document.getElementById("app-toast")?.textContent;

  card("Vase").querySelector<HTMLElement>('[data-action="accept"]')!.click();
  // The list is fetched again after a failure, too, so the number of calls tells when each
  // decision is through.
  await vi.waitFor(() => expect(fetchModels).toHaveBeenCalledTimes(1));
  expect(toast()).toBe("Failed: Asset not found");
  card("Vase").querySelector<HTMLElement>('[data-action="ignore"]')!.click();
  await vi.waitFor(() => expect(fetchModels).toHaveBeenCalledTimes(2));
  expect(toast()).toBe("Ignored");
  // The button called accept sends the decision "archive".
  expect(ask.mock.calls.map(([path]: unknown[]) => path)).toEqual([
    "/api/agent/tools/asset.inbox.archive",
    "/api/agent/tools/asset.inbox.ignore",
  ]);
  // The buttons lie within the card, and a click on them must not count as a click on it.
  expect(openDetailById).not.toHaveBeenCalled();
});

test("the trash counts what it lists, and what has left it is no longer selected", async () => {
  vi.stubGlobal("fetch", async () => Response.json({}));
  initTrash(app);
  libraryStore.setFilter({ scope: { type: "trash", id: null }, fileFormats: ["stl"] });
  libraryStore.setModels([], { total: 0, pages: 1 }); // the server's list has nothing to do with the trash
  for (const id of ["Vase", "Lamp"]) libraryStore.selectedIds.add(id);
  renderLibrary();
  // Five is the length of the list itself; the server's total was just set to 0.
  expect(document.getElementById("library-result-count")?.textContent).toBe("5 results");
  card("Vase").querySelector<HTMLElement>('[data-action="restore"]')!.click();
  await vi.waitFor(() => expect(fetchModels).toHaveBeenCalled());
  // Restoring Vase takes just that id out of the selection; Lamp stays, as it is still in the
  // trash.
  expect([...libraryStore.selectedIds]).toEqual(["Lamp"]);
});

test("an empty library offers ways to begin only when it is known to be empty", () => {
  assets = [];
  const messageOf = () => document.querySelector(".empty")?.textContent;
  renderLibrary();
  expect(messageOf()).toBe("No matching assets");
  // Only the total matters here, hence the cast. Before this the stats are unknown, and an empty
  // list may just as well be due to the filters.
  app.setServerStats({ total: 0 } as Parameters<typeof app.setServerStats>[0]);
  renderLibrary();
  expect(messageOf()).toContain("Import a 3D model folder");
  const button = document.querySelector<HTMLElement>(".empty button")!;
  button.focus();
  renderLibrary();
  // The same reason in the same language leaves the message in place; a new one would take the
  // focused button away.
  expect(document.activeElement).toBe(button);
  libraryStore.setFilter({ scope: { type: "project", id: "p" } });
  renderLibrary();
  expect(messageOf()).toBe("This project has no assets yet");
});

test("the heading of a colour's assets is the colour's name, not a key", () => {
  app.setActiveView({ type: "color", id: "blue" });
  renderLibrary();
  expect(document.getElementById("library-scope-label")?.textContent).toBe("Blue");
});
