// The least that makes a desktop launch, without a window: the session begins in the process that the server runs in.
import { beginSession, waitForIdentity } from "../dist/server/access/runtime-identity.js";
import { startServer } from "../dist/server/server.js";

const { PORT, PLIVORA_DATA_DIR: dataDir = "", PLIVORA_LOCAL_TOKEN: writeToken } = process.env;
const port = Number(PORT);

/** Stands in for the operating system's encryption. */
const encryption = {
  isEncryptionAvailable: () => true,
  encryptString: (/** @type {string} */ text) => Buffer.from(text).reverse(),
  decryptString: (/** @type {Buffer} */ bytes) => Buffer.from(bytes).reverse().toString(),
};

beginSession({
  buildId: "a".repeat(32),
  version: "1.0.0",
  sourceSha256: "b".repeat(64),
  frontendSha256: "c".repeat(64),
});
const server = await startServer({ port, dataDir, writeToken, encryption });
await waitForIdentity(5000, port);

process.on("message", (command) => {
  const sessions = globalThis.__qvDesktopBrowserSessions;
  process.send?.(command === "mint" ? sessions?.mintTicket(writeToken) : sessions?.revokeAll(writeToken));
});
process.on("SIGTERM", () => server.stop().then(() => process.exit()));
