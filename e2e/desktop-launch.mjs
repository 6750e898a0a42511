// The least that makes a desktop launch, without a window: the session begins in the process that the server runs in.
// Its release runs every plug-in, and its user agrees to each.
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

/** @type {import("../server/plugins/plugin-distribution-policy.ts").EvaluatePluginDistribution} */
const evaluatePluginDistribution = () => ({ allowed: true, reason: null });
/** @type {string[]} */
const questions = [];
globalThis.__qvConfirmPluginRuntime = async ({ id }) => questions.push(id) > 0;

beginSession({
  buildId: "a".repeat(32),
  version: "1.0.0",
  sourceSha256: "b".repeat(64),
  frontendSha256: "c".repeat(64),
});
const server = await startServer({ port, dataDir, writeToken, encryption, evaluatePluginDistribution });
await waitForIdentity(5000, port);

/** @type {Record<string, () => unknown>} */
const answers = {
  mint: () => globalThis.__qvDesktopBrowserSessions?.mintTicket(writeToken),
  revoke: () => globalThis.__qvDesktopBrowserSessions?.revokeAll(writeToken),
  /** The plug-ins about which the user was asked. */
  questions: () => questions,
};
process.on("message", (command) => process.send?.(answers[String(command)]?.()));
process.on("SIGTERM", () => server.stop().then(() => process.exit()));
