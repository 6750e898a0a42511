import { createHash } from "node:crypto";
import { once } from "node:events";
import { rmSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { claimDataFolder } from "../../../server/core/data-folder-claim.ts";

const MAX_DATA_LENGTH = 4096;
/** How long a launch that is just starting may take to listen. */
const TRIES_TO_TELL = 50;
const PAUSE_MS = 100;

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
  const release = isFile ? clearFile(folder, address) : () => {};
  if (release && (await hold(address, onSecondInstance, released))) {
    released.addEventListener("abort", release); // after the server's own, which removes its file
    return true;
  }
  release?.();
  // Another process was faster. One that has just taken the file may not listen yet.
  for (let tries = release ? 1 : TRIES_TO_TELL; !(await handOver(address, data)) && tries > 1; tries--) {
    await wait(PAUSE_MS);
  }
  return false;
}

/** A pipe on Windows and an abstract socket on Linux are names alone. Others know only sockets with a file. */
function lockAddress(folder: string, platform: NodeJS.Platform): { address: string; isFile: boolean } {
  const name = `plivora-${createHash("sha256").update(folder).digest("hex").slice(0, 32)}`;
  if (platform === "win32") return { address: `\\\\.\\pipe\\${name}`, isFile: false };
  if (platform === "linux") return { address: `\0${name}`, isFile: false };
  // A Mac takes 103 bytes. Its folder for temporary files, which only the user can enter, has 49 of them.
  return { address: join(tmpdir(), name), isFile: true };
}

/**
 * Takes away the file that a killed holder has left, which would keep everybody from listening. Of several launches only one
 * may do so, else the second would take away that of the first. Null when it is another; else how to let the next one do it.
 */
function clearFile(folder: string, address: string): (() => void) | null {
  try {
    const release = claimDataFolder(folder);
    rmSync(address, { force: true });
    return release;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "DESKTOP_SINGLE_INSTANCE_REJECTED") throw error;
    return null;
  }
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
