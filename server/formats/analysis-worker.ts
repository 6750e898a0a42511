import { parentPort } from "node:worker_threads";
import { type AnalysisRequest, type AnalysisResult, analyzeFile } from "./file-analysis.ts";

export type AnalysisMessage = ({ ok: true } & AnalysisResult) | { ok: false; error: "analysis_failed" };

parentPort?.on("message", (request: AnalysisRequest) => parentPort!.postMessage(answer(request)));

function answer(request: AnalysisRequest): AnalysisMessage {
  try {
    return { ok: true, ...analyzeFile(request) };
  } catch {
    return { ok: false, error: "analysis_failed" }; // the reason may name a path, and nobody could act on it
  }
}
