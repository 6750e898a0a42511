/*
 * Runs the search pages of several outside model sites with one set of code, finding each site's
 * elements by ids that begin with the site's name. A search asks the server for one page of
 * results and turns them into cards, which can be downloaded singly or selected and fetched as a
 * batch. Each site's query, page number and selection live in the closure of setupPlatformSearch,
 * so the sites don't affect each other. Tokens are sent to the server, and the page learns only
 * whether one is saved.
 */
import { apiClient } from "../shell/api.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import { errorMessage } from "../shell/display-values.ts";
import { byId, el, setHidden, setText } from "../shell/element.ts";
import { currentLanguage, translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { showToast } from "../shell/toast.ts";

const SITES = ["printables", "thingiverse", "mmf", "sketchfab"] as const;
type Site = (typeof SITES)[number];

interface PlatformResult {
  id: string | number;
  title: string;
  cover?: string | null;
  creator?: string;
  likeCount?: number;
}

interface SearchAnswer {
  list?: PlatformResult[];
  total?: number;
  error?: string;
}

const PAGE_SIZE = 48;
const SAVED_SHOWN_MS = 2000;

let app: Pick<AppContext, "getModels" | "fetchModels"> = standBy;

/** Binds the search pages of outside model sites, as far as the page document has them. */
export function initPlatforms(given: typeof app): void {
  app = given;
  for (const site of SITES) if (byId(`${site}-search-btn`)) setupPlatformSearch(site);
  // The saved state is requested once for all sites, and only when the page has a token field for
  // at least one of them.
  if (SITES.some((site) => byId(`${site}-token`))) void showSavedTokens();
}

/** One site's page: its search, the cards that it finds, and the user's token for the site. */
function setupPlatformSearch(site: Site): void {
  const part = <Kind extends HTMLElement = HTMLElement>(name: string) => byId<Kind>(`${site}-${name}`);
  const queryField = part<HTMLInputElement>("search-q");
  const sortField = part<HTMLSelectElement>("sort");
  const searchButton = part<HTMLButtonElement>("search-btn");
  const grid = part("results-grid");
  const batchButton = part<HTMLButtonElement>("batch-dl");
  // Keyed by the id as text. It holds choices from the shown page only, since showResults empties
  // it.
  const selected = new Map<string, PlatformResult>();
  let query = "";
  let page = 1;

  searchButton?.addEventListener("click", () => void search(1));
  // The Enter that confirms a word in an input method also arrives here, and isComposing keeps it
  // from starting a search.
  queryField?.addEventListener("keydown", ({ key, isComposing }) => {
    if (key === "Enter" && !isComposing) void search(1);
  });
  // Before the first search the query is empty, so a change of order has nothing to sort.
  sortField?.addEventListener("change", () => query && void search(1));
  part("select-all")?.addEventListener("click", selectAll);
  batchButton?.addEventListener("click", () => void downloadSelected());
  part("save-btn")?.addEventListener("click", () => void saveToken(site));

  async function search(wantedPage: number): Promise<void> {
    const wanted = queryField?.value.trim();
    // The disabled button serves as the mark of a running search. The Enter key, the sort field
    // and the page buttons don't go through that button, so they are held back here.
    if (!wanted || !grid || searchButton?.disabled) return;
    query = wanted;
    page = wantedPage;
    showSearching(true);
    grid.replaceChildren(el("p", { className: "hint" }, translate("platforms.searching")));
    try {
      showResults(await findResults());
    } catch (error) {
      grid.replaceChildren(el("p", { className: "danger" }, errorMessage(error)));
    } finally {
      showSearching(false);
    }
  }

  async function findResults(): Promise<SearchAnswer> {
    // Pages count from 1 but the offset from 0: page 1 starts at 0, and page 3 at 96.
    const offset = String((page - 1) * PAGE_SIZE);
    const parameters = new URLSearchParams({
      q: query,
      limit: String(PAGE_SIZE),
      offset,
      sort: sortField?.value ?? "",
    });
    const answer = await apiClient.get<SearchAnswer>(`/api/${site}/search?${parameters}`);
    // An error inside an otherwise successful answer is thrown, so that search shows it in the
    // grid like a failed request.
    if (answer?.error) throw new Error(answer.error);
    return answer ?? {};
  }

  function showResults({ list = [], total = 0 }: SearchAnswer): void {
    // A total of 480 gives 10 pages and 481 gives 11. No results still count as one page, so the
    // header never says 1 of 0.
    const pages = Math.max(1, Math.ceil(total / PAGE_SIZE));
    setText(`${site}-results-title`, translate("platforms.resultsHeader", query, total, page, pages));
    renderPlatformPagination(site, pages, page, (chosen) => {
      part("page")?.scrollTo({ top: 0 });
      void search(chosen);
    });
    // The old cards and their checkboxes are about to be replaced, so a selection that outlived
    // them could no longer be seen or undone.
    selected.clear();
    updatePlatformBatchButton();
    const nothing = el("p", { className: "hint" }, translate("platforms.noResultsFound"));
    grid?.replaceChildren(...(list.length > 0 ? list.map(createCard) : [nothing]));
  }

  function createCard(result: PlatformResult): HTMLElement {
    // Result ids may be numbers while the library's are compared as text. The source has to match
    // too, because two sites can use the same id for different models.
    const isKnown = app.getModels().some(({ modelId, source }) => modelId === String(result.id) && source === site);
    return platformCardElement(result, isKnown, {
      onSelect: (isSelected) => {
        if (isSelected) selected.set(String(result.id), result);
        else selected.delete(String(result.id));
        updatePlatformBatchButton();
      },
      onDownload: () => download([result]),
    });
  }

  async function download(results: Iterable<PlatformResult>, onProgress = (_done: number) => {}): Promise<void> {
    let done = 0;
    for (const { id, title } of results) {
      // Reports how many came before this one, so a batch of three shows 0, 1 and 2.
      onProgress(done++);
      // Requests go out one after another, each awaited before the next. A failure is swallowed so
      // that the loop goes on, and the library is reloaded once at the end.
      await apiClient.post(`/api/${site}/grab`, { id, title }).catch(() => {}); // the others may come all the same
    }
    await app.fetchModels();
  }

  async function downloadSelected(): Promise<void> {
    if (!batchButton || selected.size === 0) return;
    // The nodes themselves are kept rather than their text, because the count element among them
    // must return with its id for updatePlatformBatchButton to find it.
    const label = [...batchButton.childNodes];
    const total = selected.size;
    batchButton.disabled = true;
    // The values are copied first, so ticking or clearing a box during the download doesn't change
    // the running batch.
    await download([...selected.values()], (done) => {
      batchButton.textContent = translate("platforms.batchDownloadingProgress", done, total);
    });
    batchButton.replaceChildren(...label);
    batchButton.disabled = false;
    // Searching again rebuilds the cards against the reloaded library, which disables those that
    // have arrived and empties the selection.
    await search(page);
  }

  function selectAll(): void {
    // Disabled boxes belong to models that the library already has, and they must not be selected.
    const boxes = [...(grid?.querySelectorAll<HTMLInputElement>("input:not(:disabled)") ?? [])];
    // With one of three boxes ticked this is false, and the two empty ones are clicked. With all
    // three ticked it is true, and all are cleared. A real click fires the change event, through
    // which each card updates the selection.
    const isAll = boxes.every((box) => box.checked);
    for (const box of boxes) if (box.checked === isAll) box.click();
  }

  function updatePlatformBatchButton(): void {
    setText(`${site}-sel-count`, String(selected.size));
    setHidden(`${site}-batch-dl`, selected.size === 0);
  }

  function showSearching(isSearching: boolean): void {
    setHidden(`${site}-results-header`, false);
    if (!searchButton) return;
    searchButton.disabled = isSearching;
    searchButton.textContent = translate(isSearching ? "platforms.searching" : "browserTabs.searchBtn");
  }
}

/** A model on its site. One that the library has can't be downloaded again. */
function platformCardElement(
  { title, cover, likeCount = 0, creator }: PlatformResult,
  isKnown: boolean,
  { onSelect, onDownload }: { onSelect: (isSelected: boolean) => void; onDownload: () => Promise<void> },
): HTMLElement {
  const selectTitle = translate("platforms.selectTitle");
  const box = el("input", { type: "checkbox", title: selectTitle, "aria-label": selectTitle, disabled: isKnown });
  const picture = el("img", { src: cover ?? "", alt: "", loading: "lazy", hidden: !cover });
  const button = el("button", { type: "button", className: "btn", disabled: isKnown });
  // The count follows the chosen language, so 1200 reads 1,200 in English.
  const facts = ` ${likeCount.toLocaleString(currentLanguage())} · ${creator || "?"}`;
  const card = el(
    "article",
    { className: "platform-card" },
    box,
    picture,
    el("p", { className: "cut", title, dir: "auto" }, title),
    el("p", { className: "hint" }, icon("heart", 12), facts),
    button,
  );
  showState(isKnown ? "platforms.inLibrary" : "platforms.downloadToLibraryBtn");
  picture.addEventListener("error", () => {
    picture.hidden = true;
  });
  box.addEventListener("change", () => {
    card.classList.toggle("selected", box.checked);
    onSelect(box.checked);
  });
  button.addEventListener("click", async () => {
    // Disabled before the wait, so a second click can't send the same request again.
    button.disabled = true;
    showState("detail.downloading");
    await onDownload();
    showState("platforms.inLibrary");
  });
  return card;

  function showState(key: "platforms.inLibrary" | "platforms.downloadToLibraryBtn" | "detail.downloading"): void {
    button.textContent = translate(key);
  }
}

/** The first page, the last one and those around the shown one, above and below the results. */
function renderPlatformPagination(site: Site, pages: number, page: number, go: (page: number) => void): void {
  // The set drops repeats and the filter drops numbers outside the range. Page 1 of 10 gives 1, 0,
  // 1, 2, 10 and leaves 1, 2, 10; page 5 leaves 1, 4, 5, 6, 10. The order stays ascending without
  // sorting.
  const numbers = [...new Set([1, page - 1, page, page + 1, pages])].filter((number) => number >= 1 && number <= pages);
  for (const place of ["top", "bottom"]) {
    byId(`${site}-pagination-${place}`)?.replaceChildren(
      step("‹", page - 1),
      ...numbers.flatMap((number, index) => {
        // Dots stand wherever numbers were left out: 4 after 1 gets them, 2 after 1 doesn't.
        const isGap = index > 0 && number > numbers[index - 1]! + 1;
        return isGap ? ["…", step(String(number), number)] : [step(String(number), number)];
      }),
      step("›", page + 1),
    );
  }

  function step(text: string, target: number): HTMLElement {
    // This matters for the arrows, whose target is 0 on the first page and one too many on the
    // last.
    const disabled = target < 1 || target > pages;
    const button = el("button", { type: "button", className: "btn btn-quiet btn-small", disabled }, text);
    if (target === page) button.setAttribute("aria-current", "page");
    button.addEventListener("click", () => go(target));
    return button;
  }
}

async function showSavedTokens(): Promise<void> {
  // A failed request is passed over in silence, and the fields then keep their usual placeholder.
  const saved = await apiClient.get<Record<string, unknown>>("/api/platform-auth").catch(() => null);
  for (const site of SITES) if (saved?.[`${site}Set`]) showTokenSaved(site);
}

async function saveToken(site: Site): Promise<void> {
  const field = byId<HTMLInputElement>(`${site}-token`);
  const button = byId<HTMLButtonElement>(`${site}-save-btn`);
  const token = field?.value.trim();
  if (!token || !button) return;
  button.disabled = true;
  try {
    await apiClient.post("/api/platform-auth", { [site]: token });
    // Reached only when the server has accepted the token. After a failure the typed text stays in
    // the field for another try.
    showTokenSaved(site);
    setHidden(`${site}-save-ok`, false);
    setTimeout(() => setHidden(`${site}-save-ok`, true), SAVED_SHOWN_MS);
  } catch (error) {
    showToast(errorMessage(error), "error");
  } finally {
    button.disabled = false;
  }
}

/** The token itself never comes back to the page. */
function showTokenSaved(site: Site): void {
  const field = byId<HTMLInputElement>(`${site}-token`);
  if (!field) return;
  field.value = "";
  field.placeholder = translate("platforms.tokenSavedPlaceholder");
}
