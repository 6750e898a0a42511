/*
 * Checks the protocol from both sides: which requests become a line, and which lines are read as a
 * result. Valid samples are changed in one respect at a time, and the code of the failure is
 * compared, not its message. Sizes are tried right at their limits.
 */
import { expect, test } from "vitest";
import { ocrRegion, ocrResult } from "../../../testing/ocr-result.ts";
import { createOcrWorkerProtocol } from "./ocr-worker-protocol.ts";

const { encodeRequest, decodeResult } = createOcrWorkerProtocol();

/**
 * The members stand in another order than in the line expected below, so the order must come from
 * the encoder. "C:" is a valid ID, since only a slash or backslash after the colon would make it a
 * path.
 */
const request = {
  targetLanguage: "zh-Hans",
  version: "0.1.0",
  jobId: "job:1",
  sourceAssetId: "C:",
  sourceLanguage: "auto",
} as const;

test("a request becomes one line, whose members have their order", () => {
  expect(encodeRequest(request)).toBe(
    '{"version":"0.1.0","jobId":"job:1","sourceAssetId":"C:","sourceLanguage":"auto","targetLanguage":"zh-Hans"}\n',
  );
  // Exactly at the limit: the other values take 5 + 5 + 2 + 4 = 16 bytes and this one 3 + 642 =
  // 645, together 661. The longest entry in `REQUESTS` has one byte more and is too large.
  const longest = { ...request, targetLanguage: `eng${"-a".repeat(321)}` };
  expect(encodeRequest(longest)).toContain(longest.targetLanguage);
});

const REQUESTS: [change: object, kind: string][] = [
  [{ version: "0.1.1" }, "invalid"],
  [{ sourceAssetId: "a b" }, "invalid"],
  [{ targetLanguage: "e" }, "invalid"],
  [{ targetLanguage: "en\n" }, "invalid"],
  [{ note: "" }, "invalid"],
  [{ API_key: "" }, "forbidden"],
  [{ sourceAssetId: "C:/a.png" }, "forbidden"],
  [{ sourceAssetId: "\\\\host\\a.png" }, "forbidden"],
  [{ sourceAssetId: "https://host/a.png" }, "forbidden"],
  [{ targetLanguage: `en${"-a".repeat(322)}` }, "too_large"],
];
for (const [change, kind] of REQUESTS) {
  test(`a request with ${JSON.stringify(change).slice(0, 50)} is ${kind}`, () => {
    const code = `ocr_worker_protocol_request_${kind}`;
    expect(() => encodeRequest({ ...request, ...change })).toThrow(expect.objectContaining({ code }));
  });
}

const lineOf = (change: object) => JSON.stringify(ocrResult(change));

test("a result is read as it was written", () => {
  // The most regions that are allowed. Each counts as 10 values for the strict parser, so 10,000
  // of its 20,000 are used.
  const change = { regions: Array(1_000).fill(ocrRegion) };
  expect(decodeResult(lineOf(change))).toEqual(ocrResult(change));
});

const { stages, preview, audit } = ocrResult().result;
const RESULTS: Record<string, string> = {
  "that is empty": "",
  "on two lines": lineOf({}).replace(",", ",\n"),
  "whose object has a name twice": lineOf({}).replace('"jobId":"job"', '"jobId":"job","job\\u0049d":"k"'),
  "without a version": lineOf({ version: undefined }),
  "with stages in another order": lineOf({ stages: [...stages].reverse() }),
  "with a stage too few": lineOf({ stages: stages.slice(1) }),
  "with a stage that failed": lineOf({ stages: [{ ...stages[0], status: "failed" }, ...stages.slice(1)] }),
  "with a region too many": lineOf({ regions: Array(1_001).fill(ocrRegion) }),
  "that is surer than sure": lineOf({ regions: [{ ...ocrRegion, confidence: 1.01 }] }),
  "with a region outside": lineOf({ regions: [{ ...ocrRegion, bbox: { ...ocrRegion.bbox, x: -1 } }] }),
  "with a text that is too long": lineOf({ regions: [{ ...ocrRegion, sourceText: "é".repeat(8_193) }] }),
  "with a path": lineOf({ preview: { ...preview, afterAssetId: "/etc/passwd" } }),
  "with a member too many": lineOf({ audit: [{ ...audit[0], path: "" }] }),
};
for (const [what, line] of Object.entries(RESULTS)) {
  test(`a result ${what} is refused`, () => {
    const code = "ocr_worker_protocol_result_invalid";
    expect(() => decodeResult(line)).toThrow(expect.objectContaining({ code }));
  });
}

test("a result that is too large isn't even read", () => {
  const code = "ocr_worker_protocol_result_too_large";
  // Two bytes each make 2,097,154, two over the limit. The text isn't JSON either, so this code
  // shows that the size is looked at first.
  expect(() => decodeResult("é".repeat(1_048_577))).toThrow(expect.objectContaining({ code }));
});
