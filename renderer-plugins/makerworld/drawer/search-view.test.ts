import { expect, test, vi } from "vitest";
import { startPlugin } from "../host-stand-in.ts";
import type { Region } from "../makerworld.ts";

/** The open drawer of somebody who is signed in. Searches wait until the test answers them. */
async function openDrawer({ signedIn = ["global"] }: { signedIn?: Region[] } = {}) {
  const { plugin, host } = await startPlugin({ signedIn });
  const searches: { query: URLSearchParams; answer: (designs: object[], total?: number) => void }[] = [];
  // Takes each outside request for a search and leaves its promise open, keeping the query for the
  // test to look at.
  host.outside.mockImplementation(
    (url) =>
      new Promise((resolve) => {
        // Without a total of its own, an answer holds all there is.
        const answer = (hits: object[], total = hits.length) => resolve({ body: { hits, total } });
        searches.push({ query: new URL(url).searchParams, answer });
      }),
  );
  await plugin._open();
  const find = <Found extends HTMLElement = HTMLElement>(id: string) => plugin._q<Found>(`mwp-${id}`)!;
  const press = (id: string, key: string) => find(id).dispatchEvent(new KeyboardEvent("keydown", { key }));
  // The search button is disabled exactly while a view is waiting for its answer.
  const isIdle = () => !find<HTMLButtonElement>("search-btn").disabled;
  const search = (keyword: string) => {
    find<HTMLInputElement>("q").value = keyword;
    press("q", "Enter");
  };
  /** Answers the search that began last, and waits until the drawer has taken note of it. */
  const answer = async (designs: object[], total?: number) => {
    // The request goes out some time after the key press, so it has to be waited for.
    await vi.waitFor(() => expect(searches.length).toBeGreaterThan(0));
    searches.pop()!.answer(designs, total);
    await vi.waitFor(() => expect(isIdle()).toBe(true));
    // A search that was cancelled looks idle already, before its answer has been dealt with. One
    // more turn of the event loop lets that answer do whatever it would do.
    await new Promise((resolve) => setTimeout(resolve)); // an answer that nobody wants changes nothing later either
  };
  const titles = () => [...find("grid").querySelectorAll(".mwp-card-title")].map((title) => title.textContent);
  return { plugin, host, searches, find, search, answer, titles, isIdle };
}

const fox = { id: 1, title: "Fox", likeCount: 1234, slug: "fox", designCreator: { name: "Ann" } };
/**
 * Has neither likes nor a creator, which the card must show as 0 and "?". The tags in the title
 * must appear as plain text.
 */
const boat = { id: 2, title: "<b>Boat</b>" };

test("a page of designs is shown as it is written, whatever its texts contain", async () => {
  const { find, search, answer, titles, searches } = await openDrawer();
  // The spaces are trimmed away, so both searches have the same key.
  search("  red fox ");
  search("red fox");
  await vi.waitFor(() => expect(searches.length).toBe(1)); // the second asks for what is on its way
  expect(find("grid").textContent).toBe("makerworld.searching");
  expect(Object.fromEntries(searches[0]!.query)).toEqual({
    keyword: "red fox",
    limit: "48",
    offset: "0",
    sort: "likeCount",
  });
  await answer([fox, boat], 49);
  expect(titles()).toEqual(["Fox", "<b>Boat</b>"]);
  expect([...find("grid").querySelectorAll(".mwp-card-meta")].map((line) => line.textContent)).toEqual([
    "❤ 1,234 · Ann",
    "❤ 0 · ?",
  ]);
  // The arguments are keyword, total, page and pages. With 48 to a page, 49 designs need 2 pages.
  expect(find("results-title").textContent).toBe("makerworld.resultsHeader red fox 49 1 2");
});

test("only the answer to the newest search is shown, and only while its place is", async () => {
  const { plugin, search, searches, titles, answer, isIdle } = await openDrawer();
  search("fox");
  search("boat");
  await vi.waitFor(() => expect(searches.length).toBe(2));
  // The newest search is last in the list, so "boat" is answered first and "fox" arrives late.
  searches.pop()!.answer([boat]);
  await vi.waitFor(() => expect(titles()).toEqual(["<b>Boat</b>"]));
  searches.pop()!.answer([fox]);

  // Three ways for a view to lose its place: another tab, a closed drawer, another active region.
  const disturbances = [
    () => plugin._switchTab("queue"),
    () => plugin._close(),
    () => {
      plugin._state.global.loggedIn = false;
      plugin._state.china.loggedIn = true;
    },
  ];
  // The same keyword can be searched in each round, because an answer frees its key even when
  // nobody wants it. The boat from before must outlast them all.
  for (const disturb of disturbances) {
    search("fox");
    await vi.waitFor(() => expect(searches.length).toBe(1));
    disturb();
    await answer([fox]);
    expect(titles(), String(disturb)).toEqual(["<b>Boat</b>"]);
    plugin._switchTab("search");
    await plugin._open();
  }
  expect(isIdle()).toBe(true);
});

/**
 * The totals 48 and 49 are the two sides of a page boundary, and 0 still makes one page. 480
 * designs make 10 pages, where a gap appears between numbers that don't follow each other.
 */
const rows: [page: number, total: number, row: string, disabled: string][] = [
  [1, 0, "‹ 1 ›", "‹›"],
  [1, 48, "‹ 1 ›", "‹›"],
  [1, 49, "‹ 1 2 ›", "‹"],
  [5, 480, "‹ 1 … 3 4 5 6 7 … 10 ›", ""],
  [10, 480, "‹ 1 … 8 9 10 ›", "›"],
];
for (const [page, total, row, disabled] of rows) {
  test(`page ${page} of ${total} designs offers the pages ${row}`, async () => {
    const { plugin, find, search, answer } = await openDrawer();
    search("fox");
    await answer([fox], 480);
    // The page is asked for directly, as the first row of buttons needn't offer it. For page 1
    // this repeats a finished search, which is allowed.
    void plugin._doSearch(page);
    await answer([fox], total);
    for (const id of ["pag-top", "pag"]) {
      const parts = [...find(id).children].map((part) => part.textContent);
      const resting = [...find(id).querySelectorAll("button:disabled")].map((part) => part.textContent);
      expect([parts.join(" "), resting.join(""), find(id).querySelector(".cur")!.textContent]).toEqual([
        row,
        disabled,
        String(page),
      ]);
    }
  });
}

test("designs are ticked one by one or all at once, and a new search begins without any", async () => {
  const { plugin, find, search, answer } = await openDrawer();
  search("fox");
  await answer([fox, boat]);
  const boxes = [...find("grid").querySelectorAll<HTMLInputElement>(".mwp-card-sel")];
  // The ids stand in the order in which they were ticked. A hidden button counts as an empty text.
  const chosen = () => [[...plugin._selected].join(), find("batch-dl").hidden ? "" : find("batch-dl").textContent];
  boxes[1]!.click();
  expect(chosen()).toEqual(["2", "makerworld.downloadSelectedPrefix1)"]);
  expect(boxes[1]!.closest<HTMLElement>(".selected")!.dataset).toMatchObject({ id: "2", region: "global" });
  find("select-all").click();
  // One of two was ticked, so the button ticks the rest. Design 2 was in the set already and keeps
  // its place before 1.
  expect(chosen()).toEqual(["2,1", "makerworld.downloadSelectedPrefix2)"]);
  find("select-all").click();
  expect(chosen()).toEqual(["", ""]);
  find("select-all").click();
  search("boat");
  // The old cards are still there, as no answer has come, but they have lost their ticks.
  expect([chosen(), boxes.some((box) => box.checked)]).toEqual([["", ""], false]);
  await answer([]);
  expect(find("grid").textContent).toBe("makerworld.noResultsFound");
});

test("who isn't signed in is asked to, and the cloud isn't", async () => {
  const { find, search, searches, isIdle } = await openDrawer({ signedIn: [] });
  search("fox");
  await vi.waitFor(() => expect(find("grid").textContent).toBe("✗ makerworld.signInRequired"));
  // The search fails before any request goes out, and the button must be usable again afterwards.
  expect([find("login-wrap").hidden, isIdle(), searches]).toEqual([false, true, []]);
});

test("pages go on with what is shown: the hot list while the keyword is empty, else the keyword", async () => {
  const { plugin, find, search, searches, answer } = await openDrawer();
  const lastQuery = async () => {
    await vi.waitFor(() => expect(searches.length).toBe(1));
    const { keyword, offset, sort } = Object.fromEntries(searches[0]!.query);
    await answer([fox], 480);
    return [keyword, offset, sort].join(" ");
  };
  const turnTo = (page: string) =>
    [...find("pag").querySelectorAll("button")].find((button) => button.textContent === page)!.click();
  find("hot-bar").querySelector<HTMLElement>("[data-sort=publishTime]")!.click();
  // A hot list is a search with an empty keyword, hence the leading space.
  expect(await lastQuery()).toBe(" 0 publishTime");
  turnTo("3");
  // Page 3 begins after two pages of 48.
  expect(await lastQuery()).toBe(" 96 publishTime");
  search("fox");
  expect(await lastQuery()).toBe("fox 0 likeCount");
  // The search for "fox" has ended the hot list, so an empty field leaves nothing to turn the
  // pages of.
  find<HTMLInputElement>("q").value = "";
  await plugin._doSearch(2);
  expect(searches).toEqual([]);
});
