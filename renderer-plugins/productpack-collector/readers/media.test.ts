/*
 * Pins how the addresses and roles of media are worked out, and which media are handed on for
 * download. Most tests give literal markup, strings or items to plain functions and compare what
 * comes back. The last two pass `attachRemoteMedia` a stub in place of `downloadRemoteFiles`, so
 * what was asked of it and how its answer is counted can both be checked. No state is shared
 * between tests.
 */
import { expect, test, vi } from "vitest";
import { attachRemoteMedia } from "../collection/remote-media.ts";
import { readAttachments } from "./attachments.ts";
import { cleanImageUrl, normalizeMediaUrls } from "./media-addresses.ts";
import { applyMediaRoles, guessMediaRole } from "./media-roles.ts";

test("videos and documents are found by their endings and by what their links say", () => {
  // `film.mp4` stands here twice, as a source and as a link, and is expected once. The shop link,
  // the `area` and the blob: video are expected to give nothing.
  const page = `
    <A href="/f/Manual.PDF?v=2">Read</A> <a href="sizes.csv">CSV</a> <a href="/shop">Shop</a> <area href="x.pdf">
    <a class="user-guide" href="#">Top</a> <video src="film/stream"></video> <video src="blob:x"></video>
    <source src="film.mp4"> <a href="film.mp4">Film</a>`;
  const found = readAttachments(page, "https://shop.example/cup");
  expect(found.map(({ url, kind }) => [url, kind])).toEqual([
    ["https://shop.example/f/Manual.PDF?v=2", "document"],
    ["https://shop.example/sizes.csv", "document"],
    ["https://shop.example/cup#", "document"],
    ["https://shop.example/film/stream", "document"],
    ["https://shop.example/film.mp4", "video"],
  ]);
});

// Names of parameters match in either case, so `w` and `W` both go while `id` stays. In the third
// row nothing is removed, so the query must stay to the letter: written anew, `%20a+b` would
// become `+a+b`. A relative address is only trimmed and keeps its `w=1`.
test.each([
  ["https://a.example//p///a.jpg?w=800&id=7&W=1", "https://a.example/p/a.jpg?id=7"],
  ["https://a.example/a.jpg?size=1#x", "https://a.example/a.jpg#x"],
  ["https://a.example/a.jpg?id=%20a+b", "https://a.example/a.jpg?id=%20a+b"],
  [" a.jpg?w=1 ", "a.jpg?w=1"],
  ["data:image/png;base64,x", ""],
])("the largest picture of %s is at %s", (address, cleaned) => {
  expect(cleanImageUrl(address)).toBe(cleaned);
});

test("copies of a picture count once", () => {
  const media = [{ src: "/a.jpg?quality=5", alt: "A" }, { url: "https://a.example/a.jpg?q=9" }, { url: "blob:x" }];
  expect(normalizeMediaUrls(media, "https://a.example/cup")).toEqual([
    { src: "/a.jpg?quality=5", alt: "A", url: "https://a.example/a.jpg", originalUrl: "/a.jpg?quality=5" },
  ]);
});

// Parts of words count: "closet" holds "close". "models" fits no row, because `\bmodel\b` needs
// the word to end there. The place matters only when no word fits.
test.each([
  [{ alt: "color options" }, 0, "variant_image"],
  [{ url: "https://a.example/video/a.jpg" }, 0, "video"],
  [{ alt: "closet" }, 3, "detail_image"],
  [{ alt: "models" }, 3, "gallery_image"],
  [{ alt: "A model" }, 3, "lifestyle_image"],
  [{ name: "产品包装.jpg" }, 3, "packaging_image"],
  [{}, 0, "main_image"],
])("%j at place %i is a %s", (item, index, role) => {
  expect(guessMediaRole(item, index)).toBe(role);
});

test("a role of its own stays, and decides the kind", () => {
  expect(applyMediaRoles([{ role: "video" }, { url: "a.jpg", kind: "document" }])).toEqual([
    { role: "video", kind: "video" },
    { url: "a.jpg", kind: "document", role: "gallery_image" },
  ]);
});

test("only addresses that the manifest admits are sent, and the others count as failed", async () => {
  const downloadRemoteFiles = vi.fn(async () => ({
    files: [{ localName: "a.jpg" }],
    errors: [{ name: "b", error: "no" }],
  }));
  const media = [
    { id: "media_1", url: "https://i.etsystatic.com/a.jpeg", role: "main_image", kind: "image" },
    { id: "media_2", url: "https://tracker.example/b.jpg" },
    { id: "media_3", url: "http://www.etsy.com/c.jpg" },
    { url: "/d.jpg" },
    { url: "https://www.etsy.com/table.csv", name: "尺寸.表", role: "document", kind: "document" },
    { url: "https://notetsy.com/e.jpg" },
    { path: "https://etsy.com/size-guide", role: "document", kind: "document", name: "size-guide" },
  ];
  const result = await attachRemoteMedia({ models: { downloadRemoteFiles } }, "a", media);
  // The number in a file name is the item's place in the whole list, not among those sent: 01, 05,
  // 07.
  expect(downloadRemoteFiles.mock.calls).toEqual([
    [
      "a",
      [
        expect.objectContaining({ url: media[0]!.url, filename: "01_main_image_media_1.jpg", id: "media_1" }),
        expect.objectContaining({ filename: "05_document__.csv", id: "media_5", kind: "document" }),
        expect.objectContaining({ filename: "07_document_size-guide.pdf", source: "" }),
      ],
    ],
  ]);
  // Three sent and three refused make six attempted; the relative `/d.jpg` is skipped. One file
  // arrived, so 6 - 1 = 5 failed.
  expect(result).toMatchObject({ requested: 7, attempted: 6, attached: 1, failed: 5, skipped: 1 });
  expect(result.errors).toHaveLength(4);
});

test("media that can't be had are told of, and fail nothing", async () => {
  const models = { downloadRemoteFiles: () => Promise.reject(new Error("HTTP 502")) };
  const media = [{ url: "https://etsy.com/a.jpg" }];
  const failed = { attempted: 1, attached: 0, failed: 1, files: [] };
  expect(await attachRemoteMedia({ models }, "a", media)).toMatchObject({ ...failed, errors: ["HTTP 502"] });
  expect(await attachRemoteMedia({ models }, "", media)).toMatchObject({
    ...failed,
    errors: ["Remote media download is unavailable."],
  });
  expect(await attachRemoteMedia({ models }, "a", [{ url: "a.jpg" }])).toMatchObject({
    failed: 0,
    skipped: 1,
    errors: [],
  });
});
