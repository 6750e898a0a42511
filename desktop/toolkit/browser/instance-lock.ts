import { createHash } from "node:crypto";
import { once } from "node:events";
import { rmSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";

const MAX_DATA_LENGTH = 4096;
/** Systems on which a lock is a name alone. */
const NEEDS_NO_FILE: readonly string[] = ["linux", "win32"];

/**
 * Takes the lock that belongs to a folder, or hands the data to the process that holds it. The lock is free when
 * `released` says so, and when its holder ends, however that happens.
 */
export async function takeInstanceLock(
  folder: string,
  data: Record<string, string>,
  onSecondInstance: (data: unknown) => void,
  released: AbortSignal,
): Promise<boolean> {
  const address = lockAddress(folder);
  // Asked first, since not every system refuses a second listener.
  if (await handOver(address, data)) return false;
  if (!NEEDS_NO_FILE.includes(process.platform)) rmSync(address, { force: true }); // of a holder that was killed
  if (await hold(address, onSecondInstance, released)) return true;
  await handOver(address, data); // another process was faster
  return false;
}

/** A name that no file stands for: a pipe on Windows, an abstract socket on Linux. Others know only sockets with a file. */
function lockAddress(folder: string): string {
  const name = `plivora-${createHash("sha256").update(folder).digest("hex").slice(0, 32)}`;
  if (process.platform === "win32") return `\\\\.\\pipe\\${name}`;
  return process.platform === "linux" ? `\0${name}` : join(tmpdir(), name);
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
