/*
 * Checks that a launch recognises its own server and no other. The session lives in a variable of
 * the module, so `startProcess` loads a fresh copy of the module for each launch a test needs.
 * Proofs are first compared directly, then requested over HTTP from servers that answer wrongly,
 * late or not at all.
 */
import type { ServerResponse } from "node:http";
import { expect, onTestFinished, test, vi } from "vitest";
import { serve } from "../../testing/served-app.ts";

const BUILD = {
  buildId: "a".repeat(32),
  version: "1.0.0",
  sourceSha256: "b".repeat(64),
  frontendSha256: "c".repeat(64),
};
/**
 * It must be 32 lowercase hex digits, or `proofFor` throws before anything is compared.
 */
const CHALLENGE = "0123456789abcdef0123456789abcdef";

/** A process of its own, as far as the module can tell: a session never ends. */
async function startProcess({ begun = true } = {}) {
  vi.resetModules();
  onTestFinished(() => void vi.resetModules()); // other test files may run in this process, and need one without a session
  // A static import would be evaluated before the reset and share one session among the tests.
  const identity = await import("./runtime-identity.ts");
  if (begun) identity.beginSession(BUILD);
  return identity;
}

test("a session begins once, for a whole build identity", async () => {
  const { beginSession, currentSession, proofFor } = await startProcess({ begun: false });
  expect(currentSession()).toBeNull();
  expect(() => proofFor(CHALLENGE)).toThrow("DESKTOP_CHALLENGE_INVALID");
  // In turn: a fifth member, an empty version, and capitals where lowercase hex is required.
  for (const wrong of [
    { ...BUILD, extra: 1 },
    { ...BUILD, version: "" },
    { ...BUILD, buildId: "A".repeat(32) },
  ]) {
    expect(() => beginSession(wrong)).toThrow("DESKTOP_BUILD_INVALID");
  }
  // The refused attempts above left no session behind, so this one can still begin.
  expect(beginSession(BUILD)).toEqual({
    ...BUILD,
    schema: "plivora.runtime.v1",
    launchId: expect.stringMatching(/^[0-9a-f]{32}$/),
  });
  expect(() => beginSession(BUILD)).toThrow("DESKTOP_SESSION_ALREADY_STARTED");
});

test("only this very launch's answer to this very challenge is a proof", async () => {
  const { proofFor, verifyProof } = await startProcess();
  // The functions taken from the first copy keep its session, so two launches with different keys
  // exist side by side.
  const other = await startProcess();
  const proof = proofFor(CHALLENGE);
  expect(verifyProof({ ...proof }, CHALLENGE)).toBe(true);
  const { launchId: _, ...incomplete } = proof;
  // This proof is genuine and from the same launch, but it covers another challenge.
  const replayed = proofFor("f".repeat(32));
  for (const answer of [null, incomplete, { ...proof, extra: 1 }, other.proofFor(CHALLENGE), replayed]) {
    expect(() => verifyProof(answer, CHALLENGE)).toThrow("DESKTOP_IDENTITY_MISMATCH");
  }
});

/**
 * The second server fails while its body is being read, yet the passed deadline outranks the read
 * error. 4097 bytes are one over the limit, and the connection breaks only after the first bytes
 * are written, so that an answer has begun.
 */
const answers: [string, string, (res: ServerResponse) => void][] = [
  ["stays silent", "DESKTOP_IDENTITY_TIMEOUT", () => {}],
  ["never ends its answer", "DESKTOP_IDENTITY_TIMEOUT", (res) => res.write("{")],
  ["talks too much", "DESKTOP_IDENTITY_OVERSIZE", (res) => res.end("x".repeat(4097))],
  ["breaks off", "DESKTOP_IDENTITY_TRUNCATED", (res) => res.write("{", () => res.destroy())],
  ["is another program", "DESKTOP_IDENTITY_MISMATCH", (res) => res.end("<html>")],
  ["runs without a session", "DESKTOP_IDENTITY_MISMATCH", (res) => res.writeHead(404).end("{}")],
];
test.each(answers)("a server that %s is not ours", async (_what, code, answer) => {
  const { requestIdentity } = await startProcess();
  const address = await serve((_req, res) => answer(res));
  // Silent servers should cost little time, while the others get a minute so that a slow machine
  // doesn't turn their error into a timeout.
  const maxMs = code === "DESKTOP_IDENTITY_TIMEOUT" ? 150 : 60_000;
  await expect(requestIdentity(Number(new URL(address).port), maxMs)).rejects.toThrow(code);
});

test("the wait goes on only while nothing listens", async () => {
  const { waitForIdentity, proofFor } = await startProcess();
  // The challenge is the only query parameter and is plain hex, so it is all that follows the one
  // `=`.
  const address = await serve((req, res) => res.end(JSON.stringify(proofFor(req.url?.split("=")[1]))));
  // A busy machine may need longer for the answer than a launch waits for it.
  vi.spyOn(AbortSignal, "timeout").mockReturnValueOnce(new AbortController().signal);
  onTestFinished(() => void vi.restoreAllMocks());
  expect(await waitForIdentity(1000, Number(new URL(address).port))).toBe(true);
  // With nothing listening on port 1 the connection is refused. The pause of 100 ms then outlasts
  // the 50 ms allowed, so the wait ends after one try.
  await expect(waitForIdentity(50, 1)).rejects.toThrow("DESKTOP_IDENTITY_TIMEOUT");
});
