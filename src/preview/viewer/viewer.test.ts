/*
 * Holds back the answers of a stubbed `fetch` and releases them in reverse order, to check that a
 * late one doesn't replace the current preview's path.
 */
import { afterEach, expect, test, vi } from "vitest";
import { currentPreview } from "../current-preview.ts";
import { loadModelPreview } from "./viewer.ts";

afterEach(() => vi.unstubAllGlobals());

test("a file that is unpacked late is never dragged in the place of the one that is shown", async () => {
  const answers = new Map<string, (tempPath: string) => void>();
  vi.stubGlobal("fetch", (address: string) => {
    return new Promise((resolve) => {
      // Keyed by the name after the encoded "::", here first.stl or second.stl.
      answers.set(address.split("%3A%3A")[1]!, (tempPath) => resolve(Response.json({ tempPath })));
    });
  });
  loadModelPreview("/api/zip-entry?path=%2Fa.zip%3A%3Afirst.stl");
  loadModelPreview("/api/zip-entry?path=%2Fa.zip%3A%3Asecond.stl");
  answers.get("second.stl")!("/tmp/second.stl");
  answers.get("first.stl")!("/tmp/first.stl");
  await vi.waitFor(() => expect(currentPreview().archiveTempPath).toBe("/tmp/second.stl"));
});
