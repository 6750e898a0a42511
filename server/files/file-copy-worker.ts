import { parentPort } from "node:worker_threads";
import { type CopyAnswer, type CopyRequest, copyBytes } from "./file-copy.ts";

parentPort?.on("message", ({ sourcePath, destinationPath }: CopyRequest) => {
  parentPort?.postMessage(answer(() => copyBytes(sourcePath, destinationPath)));
});

/** An error that is sent as it is loses its code on the way. */
function answer(copy: () => number): CopyAnswer {
  try {
    return { bytes: copy() };
  } catch (error) {
    const { message, code, syscall } = error as NodeJS.ErrnoException;
    return { failure: { message, code, syscall } };
  }
}
