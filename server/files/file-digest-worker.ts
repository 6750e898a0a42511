import { parentPort } from "node:worker_threads";
import { type DigestAnswer, type DigestRequest, streamDigest } from "./file-digest.ts";

parentPort?.on("message", async ({ id, path }: DigestRequest) => {
  const answer: DigestAnswer = await streamDigest(path).then(
    (digest) => ({ id, digest }),
    (error) => ({ id, error }),
  );
  parentPort?.postMessage(answer);
});
