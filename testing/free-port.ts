import { once } from "node:events";
import { createServer } from "node:net";

/** For programs that can't look for one themselves. Somebody else may take it before they do. */
export async function findFreePort(): Promise<number> {
  const probe = createServer().listen(0, "127.0.0.1");
  await once(probe, "listening");
  const { port } = probe.address() as { port: number };
  await new Promise((done) => probe.close(done));
  return port;
}
