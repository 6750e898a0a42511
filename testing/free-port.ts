import { randomInt } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:net";

/**
 * For programs that can't look for one themselves, which may take a while until they listen. No system hands out ports of
 * this range by itself, as it does to other tests all the time: meanwhile only a program that asks for this very one can
 * take it.
 */
export async function findFreePort(): Promise<number> {
  const port = randomInt(20_000, 32_000);
  const probe = createServer().listen(port, "127.0.0.1");
  try {
    await once(probe, "listening");
  } catch {
    return findFreePort();
  }
  await new Promise((done) => probe.close(done));
  return port;
}
