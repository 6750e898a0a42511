import { createJobRunner } from "../files/worker-jobs.ts";
import type { MeshJobs } from "./mesh-worker.ts";

/** Reads or converts a mesh while the server goes on answering. */
export const runMeshJob = createJobRunner<MeshJobs>("server/formats/mesh-worker");
