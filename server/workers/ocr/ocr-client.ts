/*
 * Carries one OCR request to the worker process and back: the protocol encodes it, the transport
 * runs it, the protocol decodes the answer, and the job ids are compared. Each of these steps
 * fails with a code of its own.
 */
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import type { OcrProcessTransport } from "./ocr-process-transport.ts";
import type { OcrRequest } from "./ocr-request.ts";
import type { OcrResult, OcrWorkerProtocol } from "./ocr-worker-protocol.ts";

const failures = fixedFailures("ocr_client", {
  encode_failed: "OCR client request encoding failed.",
  transport_failed: "OCR client transport failed.",
  decode_failed: "OCR client result decoding failed.",
  correlation_mismatch: "OCR client result correlation failed.",
});

/** Turns a request into a line and the line that comes back into its result. */
export function createOcrClient({
  protocol,
  transport,
}: {
  protocol: OcrWorkerProtocol;
  transport: Pick<OcrProcessTransport, "run">;
}) {
  return Object.freeze({ execute, metadata });

  async function execute(request: OcrRequest): Promise<OcrResult> {
    const { jobId } = request; // the caller may change its record meanwhile
    const asked = orFail(failures.encode_failed, () => protocol.encodeRequest(request));
    // A rejected run also ends as `transport_failed`, so `execute` shows nothing of the
    // transport's own errors.
    const answered = await orFail(failures.transport_failed, () => transport.run(asked));
    const result = orFail(failures.decode_failed, () => protocol.decodeResult(answered));
    // Well formed isn't enough: an answer with another job id is dropped and not returned to this
    // caller.
    if (result.jobId !== jobId) throw failures.correlation_mismatch();
    return result;
  }

  function metadata() {
    const { version, requestFields, resultFields: responseFields } = protocol.metadata();
    return Object.freeze({ version, requestFields, responseFields });
  }
}
