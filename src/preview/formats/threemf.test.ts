/*
 * Checks in which order the 3MF handler falls back and where it stops. readMeshes is mocked, so
 * each test says which requests fail, then compares the outcome and the addresses that were asked
 * for.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { ApiError } from "../../shell/api.ts";
import { readMeshes } from "../read-meshes.ts";
import type { ViewerLoadContext } from "../viewer/viewer-load.ts";
import { threeMfViewerHandler } from "./threemf.ts";

vi.mock("../read-meshes.ts");

/**
 * The blank and the ampersand would reveal a name that is decoded or encoded once too often or too
 * seldom.
 */
const LOCAL = "/downloads/my%20folder/a%26b.3mf";
const PACKED = "/api/zip-entry?path=%2Fdata%2Fa.zip%3A%3Ab.3mf";
/**
 * The code serves as the error text too, so that a test can look for it in the message.
 */
const failure = (code: string) => new ApiError("/api/3mf-parts", 500, { error: code, code });

beforeEach(() => {
  // A reset also drops queued failures that the test before didn't use up.
  vi.mocked(readMeshes).mockReset();
  document.body.innerHTML = `<div id="viewer-img-preview"><img id="viewer-thumb-img"></div>`;
  // showPicture waits for decode, which here succeeds at once without reading a picture.
  HTMLImageElement.prototype.decode = async () => {};
});

/** Loads the file while the first requests fail as said; tells what was asked for and what came of it. */
async function load(url: string, ...failures: Error[]) {
  for (const error of failures) vi.mocked(readMeshes).mockRejectedValueOnce(error);
  // This is still encoded: `%2Fdata%2Fa.zip%3A%3Ab.3mf`.
  const archiveMatch = url === PACKED ? url.split("=")[1] : undefined;
  const context = { isCurrentGen: () => true, hideDimensions() {}, disposeCurrentMesh() {} } as ViewerLoadContext;
  // Settles with whichever callback comes first.
  const outcome = await new Promise((done) => {
    const onError = (error: unknown) => done((error as Error).message);
    threeMfViewerHandler.load(url, "3mf", archiveMatch, context, () => done("loaded"), onError);
  });
  return { outcome, asked: vi.mocked(readMeshes).mock.calls.map(([address]) => address) };
}

const path = "?path=my%20folder%2Fa%26b.3mf";

test("a busy server is no reason to show something lesser", async () => {
  const { outcome, asked } = await load(LOCAL, failure("THREEMF_BUSY"));
  expect(outcome).toContain("THREEMF_BUSY");
  // A single address shows that no fallback was tried.
  expect(asked).toEqual([`/api/3mf-parts${path}`]);
});

test("a file without readable parts shows its slicer's picture in the end", async () => {
  const { outcome, asked } = await load(LOCAL, failure("THREEMF_PARSE_FAILED"), failure("No mesh data found"));
  expect(outcome).toBe("loaded");
  expect(asked).toEqual([`/api/3mf-parts${path}`, `/api/3mf-stl${path}`]);
  const picture = document.querySelector("img")?.src;
  // URLSearchParams writes a blank as a plus, unlike the `%20` in the path of the mesh routes.
  expect(picture).toContain("/api/3mf-thumb?folder=my+folder&file=a%26b.3mf");
});

test("inside an archive there is no such picture", async () => {
  const { outcome } = await load(PACKED, failure("THREEMF_PARSE_FAILED"), failure("No mesh data found"));
  expect(outcome).toBe("No embedded thumbnail available for ZIP-entry 3MF");
});
