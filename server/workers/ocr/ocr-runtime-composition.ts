/*
 * Puts together what a picture's translation needs: a factory that starts processes, a transport
 * that speaks with them, and a client that joins the transport to the line protocol. All of it is
 * built once, when the composition is created; `execute` then only hands its request to the
 * client.
 */
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { createOcrClient } from "./ocr-client.ts";
import { createOcrProcessFactory, type SpawnFunction } from "./ocr-process-factory.ts";
import { createOcrProcessTransport, type OcrProcessOptions } from "./ocr-process-transport.ts";
import { OCR_PROTOCOL_VERSION, type OcrRequest } from "./ocr-request.ts";
import { createOcrWorkerProtocol, type OcrResult } from "./ocr-worker-protocol.ts";

export interface OcrRuntimeOptions extends OcrProcessOptions {
  /** Starts the process in the place of Node's own `spawn`. */
  spawnFn?: SpawnFunction;
}

const failures = fixedFailures("ocr_runtime_composition", {
  invalid: "OCR runtime composition configuration is invalid.",
  failed: "OCR runtime composition execution failed.",
});

const METADATA = Object.freeze({
  runtimeId: "ocr.worker.runtime",
  protocolVersion: OCR_PROTOCOL_VERSION,
  supportedOperation: "execute",
});

/** Translates the text of pictures by a worker program, which is started anew for each of them. */
export function createOcrRuntimeComposition({ spawnFn, ...options }: OcrRuntimeOptions) {
  // All parts are built inside one `orFail`, so options that any of them refuses, such as a
  // `timeoutMs` of 0, give the same failure here, before a request is taken.
  const client = orFail(failures.invalid, () => {
    const processFactory = createOcrProcessFactory({ spawnFn }).create;
    const transport = createOcrProcessTransport({ ...options, processFactory });
    return createOcrClient({ protocol: createOcrWorkerProtocol(), transport });
  });
  return Object.freeze({ execute, metadata: () => METADATA });

  function execute(request: OcrRequest): Promise<OcrResult> {
    return orFail(failures.failed, () => client.execute(request));
  }
}
