// What the benchmarks of imports share: a started server, and what it needs and answers meanwhile. Needs Linux.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

export const PORT = Number(process.env.PORT) || 3972;
const ADDRESS = `http://127.0.0.1:${PORT}`;

/** Between two requests of somebody who uses the library meanwhile. */
const PAUSE_MS = 30;

/** Starts a server with a library of its own, in that folder, for as long as the work takes. `fill` may fill it first. */
export async function withServer(folder, work, fill = () => {}) {
  const dataDir = mkdtempSync(join(folder, "data-"));
  await fill(dataDir);
  const env = { ...process.env, PORT, PLIVORA_DATA_DIR: dataDir, PLIVORA_NO_AUTO_OPEN: "1" };
  const server = spawn(process.execPath, ["dist/server/main.js"], { env, stdio: "ignore" });
  const end = once(server, "exit");
  try {
    while (!(await fetch(`${ADDRESS}/api/stats`).catch(() => null))) {
      if (server.exitCode !== null) throw new Error(`The server doesn't start; is port ${PORT} in use?`);
      await wait(50);
    }
    await work(server, dataDir);
  } finally {
    server.kill();
    await end;
    rmSync(dataDir, { recursive: true, force: true });
  }
}

/** Tells how a time of `watch` was. */
export function print(when, { peakMegabytes, answers }) {
  const at = (share) => `${answers[Math.floor((answers.length - 1) * share)].toFixed(1)} ms`;
  const times = `half of all answers in ${at(0.5)}, 99 % in ${at(0.99)}, all in ${at(1)}`;
  console.log(`${when}: ${times}; ${peakMegabytes.toFixed(0)} MB`);
}

/** Asks for the library again and again until the work is done; answers the times, the shortest first. */
export async function watch(pid, work) {
  const answers = [];
  let peakMegabytes = 0;
  let isDone = false;
  const end = work.finally(() => {
    isDone = true;
  });
  while (!isDone) {
    answers.push(await timeOf(() => ask("/api/models?limit=60")));
    peakMegabytes = Math.max(peakMegabytes, megabytesOf(pid));
    await wait(PAUSE_MS);
  }
  await end;
  return { answers: answers.sort((one, other) => one - other), peakMegabytes };
}

/** What the process has for itself; the mapped file of the library is no part of it. */
function megabytesOf(pid) {
  return Number(/RssAnon:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))[1]) / 1000;
}

export async function ask(path, body) {
  const headers = { "Content-Type": "application/json" };
  const answer = await fetch(ADDRESS + path, body && { method: "POST", body: JSON.stringify(body), headers });
  if (!answer.ok) throw new Error(`${path} answers ${answer.status}`);
  return answer.json();
}

export async function timeOf(work) {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** A sound STL file, so that its preview is drawn as it would be for a real one. */
export function createMesh(bytes) {
  const triangles = Math.floor((bytes - 84) / 50);
  const mesh = Buffer.alloc(84 + triangles * 50);
  mesh.writeUInt32LE(triangles, 80);
  for (let triangle = 0; triangle < triangles; triangle++) {
    const [x, y, z] = [Math.random() * 100, Math.random() * 100, Math.random() * 100];
    for (const [place, value] of [x, y, z, x + 3, y, z, x, y + 3, z].entries()) {
      mesh.writeFloatLE(value, 84 + triangle * 50 + 12 + place * 4);
    }
  }
  return mesh;
}
