import { type OcrRegion, type OcrResultAudit, STAGES } from "../server/workers/ocr/ocr-result-audit-contract.ts";
import type { OcrResult } from "../server/workers/ocr/ocr-worker-protocol.ts";

export const ocrRegion: OcrRegion = {
  regionId: "1",
  bbox: { x: 0, y: 1.5, width: 0, height: 9 },
  sourceText: "Luz\ncálida",
  translatedText: "",
  confidence: 1,
};

/** What a worker program may answer for the picture "a", with whatever a test wants to be different. */
export function ocrResult(change: object = {}): OcrResult {
  const result: OcrResultAudit = {
    version: "0.1.0",
    sourceAssetId: "a",
    outputAssetId: "b",
    sourceLanguage: "es",
    targetLanguage: "en",
    stages: STAGES.map((stage) => ({ stage, status: "completed", durationMs: 86_400_000 })),
    regions: [ocrRegion],
    preview: { beforeAssetId: "a", afterAssetId: "b", comparisonAssetId: "c" },
    audit: [{ stage: "preview", code: "text.unsure", severity: "error" }],
  };
  return { version: "0.1.0", jobId: "job", result: { ...result, ...change } };
}
