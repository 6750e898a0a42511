import { expect, test, vi } from "vitest";
import { createCollectorApi } from "../collector-api-stand-in.ts";
import { collectSnapshot, writeSnapshot } from "./collection-flow.ts";
import { chooseCoverFile } from "./product-cover.ts";

const PICTURES = ["red", "blue"].map((name) => `https://cdn.shopify.com/${name}.png`);
const SNAPSHOT = {
  url: "https://mugs.example/red",
  html: `<h1>Red mug</h1>${PICTURES.map((address) => `<img src="${address}">`).join("")}`,
};

/**
 * Gives only the names of the tools, in the order of their calls.
 */
const toolsCalled = (api: ReturnType<typeof createCollectorApi>) => api.agent.callTool.mock.calls.map(([name]) => name);

test("a product is made, completed, filled with its pictures and given a cover; then the library shows it", async () => {
  const api = createCollectorApi();
  const refresh = vi.fn();
  // With `once` the listener removes itself after the first event, so it doesn't hear the
  // refreshes of later tests.
  window.addEventListener("qv:refresh-library", refresh, { once: true });
  const result = await writeSnapshot(api, SNAPSHOT);
  expect(result).toMatchObject({
    outcome: "completed",
    assetId: "a",
    writeResult: { media: { status: "completed", attached: { images: 2, total: 2 } }, cover: { status: "completed" } },
  });
  // The order is part of the check: creation first, then completion, then the cover.
  const [creation, completion, cover] = api.agent.callTool.mock.calls.map(([, args]) => args);
  expect(creation).toMatchObject({ title: "Red mug", platform: "generic", sourceUrl: SNAPSHOT.url });
  expect(completion).toMatchObject({ assetId: "a", expectedVersion: 1, metadata: { provenance: { site: {} } } });
  expect(cover).toMatchObject({ assetId: "a", localName: expect.stringMatching(/^01_.*\.png$/), replace: false });
  expect(refresh).toHaveBeenCalledOnce();
});

test("a dry run makes nothing", async () => {
  const api = createCollectorApi();
  expect(await collectSnapshot(api, SNAPSHOT, { dryRun: true })).toMatchObject({ dryRun: true, mediaCount: 2 });
  expect(toolsCalled(api)).toEqual([]);
});

// The mocks answer in the order in which they are queued. An empty creation result throws before
// anything else is called. In the second run the rejected completion is swallowed, and the
// rejected download leaves 2 - 0 = 2 pictures failed and no file for a cover.
test("without a product nothing is told as a success; with one, what fails later is only missing", async () => {
  const api = createCollectorApi();
  api.agent.callTool.mockResolvedValueOnce({ result: {} });
  await expect(writeSnapshot(api, SNAPSHOT)).rejects.toThrow("noAssetId");

  api.agent.callTool.mockResolvedValueOnce({ result: { assetId: "b" } });
  api.agent.callTool.mockRejectedValueOnce(new Error("PRODUCTPACK_VERSION_CONFLICT"));
  api.models.downloadRemoteFiles.mockRejectedValueOnce(new Error("No remote files could be downloaded."));
  expect(await writeSnapshot(api, SNAPSHOT)).toMatchObject({
    outcome: "partial",
    assetId: "b",
    writeResult: {
      media: { status: "failed", failed: 2, errors: ["No remote files could be downloaded."] },
      cover: { status: "skipped", reason: "no_attached_media" },
    },
  });
});

/**
 * A file is written as its name and, after a space, its role. A photo without a role beats an SVG
 * that is the main picture; the role decides only among files of the same rank.
 */
const covers = [
  { files: ["main.svg main_image", "other.png"], cover: "other.png" },
  { files: ["a.jpg", "b.webp main_image"], cover: "b.webp" },
  { files: ["a.gif", "b.svg main_image"], cover: "b.svg" },
  { files: ["manual.pdf", "film.mp4"], cover: undefined },
];
test.each(covers)("of $files the cover is $cover", ({ files, cover }) => {
  const described = files.map((file) => {
    const [localName, role] = file.split(" ");
    return { localName, role };
  });
  expect(chooseCoverFile(described)?.localName).toBe(cover);
});
