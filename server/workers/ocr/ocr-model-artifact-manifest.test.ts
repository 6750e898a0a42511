/*
 * Checks that every model in the catalogue is refused for activation, and that ids must match in
 * case.
 */
import { expect, test } from "vitest";
import { createOcrModelArtifactManifest } from "./ocr-model-artifact-manifest.ts";

test("no model may be run: none is approved, and of the one with files their digests are missing", () => {
  const { metadata, get, activationManifest } = createOcrModelArtifactManifest();
  // The catalogue names three files here, but without address, entity tag and digest they count as
  // absent.
  expect(get("pp-ocrv6")).toMatchObject({ files: [], approval: { acquired: false, integrityVerified: false } });
  for (const id of metadata().candidateOrder) {
    expect(() => activationManifest(id)).toThrow(
      expect.objectContaining({ code: "ocr_model_artifact_manifest_not_approved" }),
    );
  }
  expect(() => get("PP-OCRv6")).toThrow(expect.objectContaining({ code: "ocr_model_artifact_manifest_unknown" }));
});
