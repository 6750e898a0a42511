/*
 * Runs the request check on bodies that pass and bodies that are refused. One test sends an import
 * with overlong lists, padded addresses and a numeric id; the table then makes one test for each
 * refusal. Apart from the null body, the rows spoil one of two minimal valid requests.
 */
import { expect, test } from "vitest";
import { normalizeRemoteAssetRequest } from "./remote-asset-request.ts";

const url = "https://models.example/a";
const attach = { operation: "attach", modelId: "a", files: [{ url }] };
const bring = { operation: "import", name: "Dragon", sourceUrl: url, files: [{ url }] };

test("a request keeps its addresses to the letter, and no more than the limits allow", () => {
  // Writing back a parsed URL would turn the scheme into lower case, so this address shows whether
  // the original text is kept.
  const signed = "HTTPS://models.example/a?sig=%7e";
  // Both lists, of 81 and 13, are one longer than their limits.
  const request = normalizeRemoteAssetRequest({
    ...bring,
    files: Array(81).fill({ url: ` ${signed} ` }),
    imageUrls: Array(13).fill(url),
    coverUrl: "",
    modelId: 4711,
  });
  expect(request).toMatchObject({ coverUrl: null, modelId: "4711", tags: [], source: "" });
  expect(request.files).toHaveLength(80);
  expect(request.files[79]).toMatchObject({ url: signed, filename: "file_79.bin", name: "file_79.bin", id: null });
  expect(request).toHaveProperty("imageUrls.length", 12);
  expect(normalizeRemoteAssetRequest({ ...bring, modelId: "a" }, "attach")).toMatchObject({ operation: "attach" });
});

/**
 * The row with both an empty name and a bad cover expects the cover's message, because addresses
 * are read before the name.
 */
const refusals: [request: unknown, message: string][] = [
  [null, "operation must be either import or attach."],
  [{ ...attach, files: [] }, "At least one remote file is required."],
  [{ ...attach, files: [null] }, "files[0].url is required."],
  [{ ...attach, files: [{ url: "model.stl" }] }, "files[0].url must be a valid HTTPS URL."],
  [{ ...attach, files: [{ url, filename: "  " }] }, "files[0].filename is required."],
  [{ ...attach, modelId: " " }, "modelId is required for attach operations."],
  [{ ...bring, name: "", coverUrl: "file:///etc/passwd" }, "coverUrl must use HTTPS."],
  [{ ...bring, name: " " }, "name is required for import operations."],
];
for (const [request, message] of refusals) {
  test(`a request is refused: ${message}`, () => {
    expect(() => normalizeRemoteAssetRequest(request)).toThrow(message);
  });
}
