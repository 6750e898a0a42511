import { spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { afterUse } from "./after-use.ts";
import { createTestFolder, putFile } from "./folders.ts";
import { findFreePort } from "./free-port.ts";

/** A real HTTP proxy that admits only who has the password in the answered address, until the test ends. */
export async function startProxy(): Promise<string> {
  const port = await findFreePort();
  const settings = `Port ${port}\nListen 127.0.0.1\nBasicAuth me secret\n`;
  const config = putFile(join(createTestFolder(), "tinyproxy.conf"), settings);
  const proxy = spawn("tinyproxy", ["-d", "-c", config], { stdio: ["ignore", "pipe", "ignore"] });
  afterUse(() => void proxy.kill());
  const lines = createInterface({ input: proxy.stdout });
  const isReady = await new Promise<boolean>((resolve, reject) => {
    lines.on("line", (line) => line.includes("Accepting connections") && resolve(true));
    lines.once("close", () => resolve(false));
    proxy.once("error", reject);
  });
  return isReady ? `http://me:secret@127.0.0.1:${port}` : startProxy(); // somebody else has taken the port
}
