/*
 * Checks how the drawer gets and shows its covers, from the queue of requests to the bounded
 * memory. openCovers starts the plug-in, holds back each request and renders the cards; a test
 * then answers the requests when it wants and lets finishLoading play the browser's part. Both
 * steps are needed: an answer only gives a picture its address, and a cover is remembered after
 * its load event. The last test works on the cache methods directly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startPlugin } from "../host-stand-in.ts";

const MIB = 1024 * 1024;
const inView = new DOMRect(0, 0, 100, 100);
const farBelow = new DOMRect(0, 5000, 100, 100);

beforeEach(() => {
  // A picture needs a box with an area to count as in view; isOverlapping refuses an empty one,
  // and the covers would then wait for the observer.
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockImplementation(function (this: HTMLElement) {
    return this.classList.contains("far") ? farBelow : inView;
  });
  let made = 0;
  vi.spyOn(URL, "createObjectURL").mockImplementation(() => `blob:${++made}`);
  vi.spyOn(URL, "revokeObjectURL").mockReturnValue();
});
afterEach(() => vi.restoreAllMocks());

/** The open drawer with these covers in its grid. Requests wait until the test answers them. */
async function openCovers(...covers: string[]) {
  const { plugin, host } = await startPlugin();
  const waiting: { url: string; answer: (bytes?: number | Uint8Array, type?: string, status?: number) => void }[] = [];
  // This has to stand before the drawer opens, so that its requests don't get the host's default
  // answer.
  host.network.fetch.mockImplementation(
    (url) =>
      new Promise((resolve) => {
        // A number stands for that many zero bytes. A named image type isn't checked against its
        // bytes, so a bare answer() counts as a good PNG, while an empty type leaves the header
        // out.
        const answer = (bytes: number | Uint8Array = 10, type = "image/png", status = 200) => {
          const arrayBuffer = async () => new Uint8Array(bytes as number);
          const headers: Record<string, string> = type ? { "content-type": type } : {};
          resolve({ status, headers, arrayBuffer, text: async () => "", json: async () => ({}) });
        };
        waiting.push({ url, answer });
      }),
  );
  await plugin._open();
  const show = (...addresses: string[]) => {
    const designs = addresses.map((cover, index) => ({ ...DESIGN, id: String(index), cover }));
    plugin._renderGrid(designs);
    return [...plugin._panel!.querySelectorAll<HTMLImageElement>(".mwp-card-img")];
  };
  const asked = () => waiting.map(({ url }) => url.replace("https://c.example/", ""));
  return { plugin, host, waiting, asked, show, pictures: show(...covers) };
}
const DESIGN = {
  title: "Fox",
  slug: "",
  creator: "",
  likeCount: 0,
  downloadCount: 0,
  region: "global" as const,
};
const cover = (name: string) => `https://c.example/${name}`;

/** The browser tells that it has decoded the picture. */
async function finishLoading(picture: HTMLImageElement, event: "load" | "error" = "load") {
  // The address is set some promise steps after the answer, and an event sent before that would
  // find no handler.
  await vi.waitFor(() => expect(picture.getAttribute("src")).toMatch(/^blob:/));
  picture.dispatchEvent(new Event(event));
  await new Promise((resolve) => setTimeout(resolve)); // in a browser, the next click is another task
}

test("four covers are fetched at a time, in their order, and one that two cards show only once", async () => {
  // The second a joins the request of the first and takes no slot, so d still gets the fourth one
  // and e has to wait.
  const { waiting, asked, pictures } = await openCovers(...["a", "b", "a", "c", "d", "e", "f"].map(cover));
  expect(asked()).toEqual(["a", "b", "c", "d"]);
  waiting[1]!.answer();
  await vi.waitFor(() => expect(asked()).toEqual(["a", "b", "c", "d", "e"]));
  waiting[0]!.answer();
  await finishLoading(pictures[0]!);
  await finishLoading(pictures[2]!);
  expect(pictures[0]!.src).not.toBe(pictures[2]!.src);
  expect(asked()).toEqual(["a", "b", "c", "d", "e", "f"]);
});

const png = (width: number) => {
  const bytes = new Uint8Array(40);
  // The width is the big-endian number in bytes 16 to 19, so its low byte is enough here; the
  // height after it is 1.
  bytes.set([137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82, 0, 0, 0, width, 0, 0, 0, 1]);
  return bytes;
};
const answers: [bytes: number | Uint8Array, type: string, status: number, isShown: boolean][] = [
  [10, "image/jpeg; charset=binary", 200, true],
  [10, "IMAGE/WEBP", 200, true],
  [8 * MIB, "image/png", 200, true],
  [8 * MIB + 1, "image/png", 200, false],
  [0, "image/png", 200, false],
  [10, "image/svg+xml", 200, false],
  [10, "", 200, false],
  [10, "image/png", 302, false],
  [png(1), "application/octet-stream", 200, true],
  [png(0), "application/octet-stream", 200, false],
  [40, "application/octet-stream", 200, false],
];
for (const [bytes, type, status, isShown] of answers) {
  const size = typeof bytes === "number" ? `${bytes} bytes` : `a PNG ${bytes[19]} wide`;
  test(`${size} of type "${type}" with status ${status} are ${isShown ? "" : "not "}shown`, async () => {
    const { waiting, pictures } = await openCovers(cover("a"));
    waiting[0]!.answer(bytes, type, status);
    // An accepted cover gets its address without any load event, a refused one gets the class, so
    // one of the two comes in each case.
    const outcome = () => pictures[0]!.hasAttribute("src") || pictures[0]!.classList.contains("failed");
    await vi.waitFor(() => expect(outcome()).toBe(true));
    expect(pictures[0]!.classList.contains("failed")).toBe(!isShown);
  });
}

test("a cover that fails can be asked for again, by mouse or keyboard; without an address nothing is asked", async () => {
  const { waiting, asked, pictures } = await openCovers(cover("a"), "");
  const [broken, missing] = pictures as [HTMLImageElement, HTMLImageElement];
  await vi.waitFor(() => expect(missing.alt).toBe("makerworld.imageUnavailable"));
  waiting[0]!.answer();
  await finishLoading(broken, "error");
  expect([broken.className, broken.title]).toEqual(["mwp-card-img loaded failed", "makerworld.imageRetry"]);
  // Enter clicks the picture, which uses up its retry; the click after it finds no handler, and
  // one new request goes out instead of two.
  broken.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  broken.click();
  await vi.waitFor(() => expect(asked()).toEqual(["a", "a"]));
  waiting[1]!.answer();
  await finishLoading(broken);
  expect([broken.className, broken.alt, broken.title]).toEqual(["mwp-card-img loaded", "", ""]);
  expect(asked()).toEqual(["a", "a"]);
});

test("covers that were shown come from memory when their page comes back, until the drawer is closed", async () => {
  const { plugin, waiting, asked, show, pictures } = await openCovers(cover("a"));
  waiting[0]!.answer();
  await finishLoading(pictures[0]!);
  const first = pictures[0]!.src;
  // Rendering another page gives up the address of the first picture, but its blob stays in the
  // cache.
  show(cover("b"));
  expect(URL.revokeObjectURL).toHaveBeenCalledWith(first);
  await finishLoading(show(cover("a"))[0]!);
  expect(asked()).toEqual(["a", "b"]);
  plugin._close();
  expect(plugin._imageObjectUrls.size).toBe(0);
  await plugin._open();
  expect(asked()).toEqual(["a", "b", "a"]);
});

test("a page that is left takes its waiting covers with it, and what still comes for it is shown nowhere", async () => {
  const { plugin, waiting, asked, show, pictures } = await openCovers(...["a", "b", "c", "d", "e"].map(cover));
  // Here e hasn't been asked for yet and is dropped, while a to d keep the four slots; x can go
  // out when one of them ends.
  show(cover("x"));
  for (const { answer } of waiting) answer();
  await vi.waitFor(() => expect(asked()).toEqual(["a", "b", "c", "d", "x"]));
  expect(pictures.map((picture) => picture.getAttribute("src"))).toEqual([null, null, null, null, null]);
  await plugin.deactivate();
  // The fifth request is x. It ends after the plug-in has stopped, so it gives back its slot but
  // makes no address.
  waiting[4]!.answer();
  await vi.waitFor(() => expect(plugin._imageActive).toBe(0));
  expect(URL.createObjectURL).not.toHaveBeenCalled();
});

test("the memory is bounded by number, by size and by time, and what was used last stays longest", async () => {
  const { plugin } = await openCovers();
  const entry = (sizeBytes: number) => ({
    blob: new Blob([new Uint8Array(sizeBytes)]),
    epoch: plugin._imageEpoch,
    expires: 0,
    invalid: false,
  });
  const cached = () => [...plugin._imageCache.keys()];
  for (let index = 0; index < 64; index++) plugin._rememberImage(String(index), entry(1));
  // Reading 0 moves it behind 63, so the 65th entry pushes out 1 instead: the order is then 2 to
  // 63, 0, 64.
  await plugin._imageData("0");
  plugin._rememberImage("64", entry(1));
  expect([cached().length, cached()[0], cached().at(-2)]).toEqual([64, "2", "0"]);

  plugin._clearImageCache();
  // Five times 7 MiB is 35, over the 32 allowed; dropping a leaves 28.
  for (const name of ["a", "b", "c", "d", "e"]) plugin._rememberImage(name, entry(7 * MIB));
  expect([cached(), plugin._imageCacheBytes]).toEqual([["b", "c", "d", "e"], 28 * MIB]);

  vi.useFakeTimers({ toFake: ["Date"] });
  const aged = entry(1);
  plugin._rememberImage("f", aged);
  vi.advanceTimersByTime(240_000);
  // Remembering it again after 240 s doesn't extend its 300 s, so 60 s later it has just expired.
  plugin._rememberImage("f", aged);
  expect(plugin._cachedImage("f")).toBe(aged);
  vi.advanceTimersByTime(60_000);
  expect(plugin._cachedImage("f")).toBeNull();
  vi.useRealTimers();
});
