import { createHmac, randomBytes } from "node:crypto";
import { once } from "node:events";
import { get, type IncomingMessage } from "node:http";
import { setTimeout as wait } from "node:timers/promises";
import { isPlainRecord } from "../../common/exact-record.ts";
import { equalInConstantTime } from "../core/constant-time.ts";

/** Which build runs, as its manifest says. */
export interface BuildIdentity {
  buildId: string;
  version: string;
  sourceSha256: string;
  frontendSha256: string;
}

/** One launch of that build. */
export interface RuntimeIdentityClaim extends BuildIdentity {
  schema: typeof CLAIM_SCHEMA;
  launchId: string;
}

interface RuntimeIdentityProof extends RuntimeIdentityClaim {
  challenge: string;
  proof: string;
}

const CLAIM_SCHEMA = "plivora.runtime.v1";
const DESKTOP_PORT = 3456;
const REQUEST_TIMEOUT_MS = 800;
const MAX_ANSWER_BYTES = 4096;
const IDENTITY_WAIT_MS = 15_000;
const RETRY_DELAY_MS = 100;

const HEX_16_BYTES = /^[0-9a-f]{32}$/;
const HEX_32_BYTES = /^[0-9a-f]{64}$/;

/** Only this process knows the key, so only a server that runs in it can prove that it belongs to the launch. */
let session: { claim: RuntimeIdentityClaim; key: Buffer } | undefined;

/** Begins the desktop launch of this process, before the server starts in it. There is no way to end it. */
export function beginSession(identity: BuildIdentity): RuntimeIdentityClaim {
  if (session) throw new Error("DESKTOP_SESSION_ALREADY_STARTED");
  if (!isBuildIdentity(identity)) throw new Error("DESKTOP_BUILD_INVALID");
  const claim = Object.freeze({ ...identity, schema: CLAIM_SCHEMA, launchId: randomHex(16) } as const);
  session = { claim, key: randomBytes(32) };
  return claim;
}

/** The launch that this process belongs to, or null when the server runs by itself. */
export function currentSession(): RuntimeIdentityClaim | null {
  return session?.claim ?? null;
}

export function proofFor(challenge: unknown): RuntimeIdentityProof {
  if (!session || typeof challenge !== "string" || !HEX_16_BYTES.test(challenge)) {
    throw new Error("DESKTOP_CHALLENGE_INVALID");
  }
  const { buildId, frontendSha256, launchId, schema, sourceSha256, version } = session.claim;
  // The proof covers exactly this text, so the order of the members is part of it.
  const payload = { buildId, challenge, frontendSha256, launchId, schema, sourceSha256, version };
  const proof = createHmac("sha256", session.key).update(JSON.stringify(payload)).digest("hex");
  return { ...payload, proof };
}

/** Throws unless the answer proves that it comes from this very process. */
export function verifyProof(response: unknown, challenge: string): true {
  const { proof, ...claim } = proofFor(challenge);
  if (!isPlainRecord(response) || typeof response.proof !== "string") throw identityMismatch();
  const claimed = Object.entries(claim).every(([name, value]) => response[name] === value);
  const hasNoMore = Object.keys(response).length === Object.keys(claim).length + 1;
  if (!claimed || !hasNoMore || !equalInConstantTime(response.proof, proof)) throw identityMismatch();
  return true;
}

/** Asks the server on the port to prove that it belongs to this launch. */
export async function requestIdentity(port = DESKTOP_PORT, timeoutMs = REQUEST_TIMEOUT_MS): Promise<true> {
  const challenge = randomHex(16);
  const path = `/api/runtime-identity?challenge=${challenge}`;
  const deadline = AbortSignal.timeout(timeoutMs);
  const request = get({ host: "127.0.0.1", port, path, agent: false, signal: deadline });
  request.on("error", () => {}); // one that comes after the answer has begun reaches its reader as well
  try {
    const [response]: IncomingMessage[] = await once(request, "response");
    const body = await readBody(response!);
    if (response!.statusCode !== 200) throw identityMismatch();
    return verifyProof(parseJson(body), challenge);
  } catch (error) {
    throw deadline.aborted ? new Error("DESKTOP_IDENTITY_TIMEOUT") : error;
  } finally {
    request.destroy();
  }
}

/** Waits until the server of this launch listens. Only a closed port is worth another try: any answer is final. */
export async function waitForIdentity(maxMs = IDENTITY_WAIT_MS, port = DESKTOP_PORT): Promise<true> {
  const deadline = performance.now() + maxMs;
  do {
    try {
      return await requestIdentity(port);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ECONNREFUSED") throw error;
    }
    await wait(RETRY_DELAY_MS);
  } while (performance.now() < deadline);
  throw new Error("DESKTOP_IDENTITY_TIMEOUT");
}

/** Only a server that a person started by itself shows them its page: the desktop launch has its window. */
export function shouldAutoOpenBrowser({
  desktopSession,
  isTestDb,
  noAutoOpen,
}: {
  desktopSession: RuntimeIdentityClaim | null;
  isTestDb?: boolean;
  noAutoOpen?: string;
}): boolean {
  return !desktopSession && !isTestDb && noAutoOpen !== "1";
}

const identityMismatch = () => new Error("DESKTOP_IDENTITY_MISMATCH");

function isBuildIdentity(identity: unknown): identity is BuildIdentity {
  if (!isPlainRecord(identity) || Object.keys(identity).length !== 4) return false;
  const { buildId, version, sourceSha256, frontendSha256 } = identity;
  return (
    matches(HEX_16_BYTES, buildId) &&
    matches(HEX_32_BYTES, sourceSha256) &&
    matches(HEX_32_BYTES, frontendSha256) &&
    matches(/^.{1,128}$/s, version)
  );
}

function matches(pattern: RegExp, value: unknown): boolean {
  return typeof value === "string" && pattern.test(value);
}

async function readBody(response: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let receivedBytes = 0;
  try {
    for await (const chunk of response) {
      receivedBytes += chunk.length;
      if (receivedBytes > MAX_ANSWER_BYTES) break;
      chunks.push(chunk);
    }
  } catch {
    throw new Error("DESKTOP_IDENTITY_TRUNCATED");
  }
  if (receivedBytes > MAX_ANSWER_BYTES) throw new Error("DESKTOP_IDENTITY_OVERSIZE");
  return Buffer.concat(chunks);
}

function parseJson(body: Buffer): unknown {
  try {
    return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(body));
  } catch {
    throw identityMismatch();
  }
}

function randomHex(bytes: number): string {
  return randomBytes(bytes).toString("hex");
}
