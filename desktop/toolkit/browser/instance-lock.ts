import { createHash } from "node:crypto";
import { once } from "node:events";
import { connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { removeWhenFree } from "../../../server/files/held-files.ts";

const MAX_DATA_LENGTH = 4096;
/** The longest path that a Mac takes for a socket. Its usual folder for temporary files has 49 of them. */
const MAX_PATH_BYTES = 103;

/**
 * Takes the lock that belongs to a folder, or hands the data to the process that holds it. The lock is free when
 * `released` says so, and when its holder ends, however that happens.
 */
export async function takeInstanceLock(
  folder: string,
  data: Record<string, string>,
  onSecondInstance: (data: unknown) => void,
  released: AbortSignal,
  platform: NodeJS.Platform = process.platform,
): Promise<boolean> {
  const { address, isFile } = lockAddress(folder, platform);
  // Asked first, since not every system refuses a second listener.
  if (await handOver(address, data)) return false;
  if (await hold(address, onSecondInstance, released)) return true;
  if ((await handOver(address, data)) || !isFile) return false; // another process was faster
  // Its holder was killed. Should two launches find that out in the same moment, the later one meets a port in use.
  removeWhenFree(address);
  return hold(address, onSecondInstance, released);
}

/** A pipe on Windows and an abstract socket on Linux are names alone. Others know only sockets with a file. */
function lockAddress(folder: string, platform: NodeJS.Platform): { address: string; isFile: boolean } {
  const name = `plivora-${createHash("sha256").update(folder).digest("hex").slice(0, 32)}`;
  if (platform === "win32") return { address: `\\\\.\\pipe\\${name}`, isFile: false };
  if (platform === "linux") return { address: `\0${name}`, isFile: false };
  const path = join(tmpdir(), name);
  return { address: Buffer.byteLength(path) > MAX_PATH_BYTES ? join("/tmp", name) : path, isFile: true };
}

/** False when nobody listens. */
function handOver(address: string, data: Record<string, string>): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.end(JSON.stringify(data)));
    socket.resume(); // the holder closes when it has taken the data
    socket.on("error", () => {});
    socket.on("close", (hadError) => resolve(!hadError));
  });
}

async function hold(
  address: string,
  onSecondInstance: (data: unknown) => void,
  released: AbortSignal,
): Promise<boolean> {
  const server = createServer({ allowHalfOpen: true }, (socket) => void receive(socket, onSecondInstance));
  server.listen({ path: address, signal: released });
  try {
    await once(server, "listening");
  } catch (error) {
    if (["EADDRINUSE", "EACCES"].includes((error as NodeJS.ErrnoException).code ?? "")) return false;
    throw error;
  }
  server.unref();
  return true;
}

async function receive(socket: Socket, onSecondInstance: (data: unknown) => void): Promise<void> {
  let length = 0;
  socket.on("data", (piece: Buffer) => {
    length += piece.length;
    if (length > MAX_DATA_LENGTH) socket.destroy();
  });
  try {
    const data: unknown = JSON.parse(await text(socket));
    socket.end();
    onSecondInstance(data);
  } catch {
    socket.destroy(); // not one of our launches
  }
}
