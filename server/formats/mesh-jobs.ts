import { createWorkerQueue } from "../files/worker-queue.ts";
import type { MeshAnswer, MeshJob, MeshJobs } from "./mesh-worker.ts";

const askWorker = createWorkerQueue("server/formats/mesh-worker");

/** Reads or converts a mesh while the server goes on answering. */
export async function runMeshJob<Name extends keyof MeshJobs>(name: Name, ...input: Parameters<MeshJobs[Name]>) {
  const job: MeshJob = { name, input };
  const answer = (await askWorker(job)) as MeshAnswer;
  if ("error" in answer) throw new Error(answer.error);
  return answer.result as Awaited<ReturnType<MeshJobs[Name]>>;
}
