import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createHost } from "./host-stand-in.ts";
import { createPatientApi } from "./patient-api.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const refused = () => Promise.reject(new Error("Plugin request rate limit exceeded."));

test("what was refused for the rate alone is asked again until it is answered", async () => {
  const host = createHost();
  host.models.importRemote.mockImplementationOnce(refused).mockImplementationOnce(refused);
  const answer = createPatientApi(host).models.importRemote({} as never);
  // Two refusals cost two pauses of 5000 ms, so a minute is ample.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await answer).toEqual({ success: true, files: [] });

  host.network.fetch.mockRejectedValueOnce(new Error("Request timeout"));
  // The clock isn't advanced here: an error with another message must come through without a
  // pause.
  await expect(createPatientApi(host).network.fetch("https://a.example")).rejects.toThrow("Request timeout");
});

test("a session isn't taken for missing while the rate is used up", async () => {
  const host = createHost();
  host.secrets.set("session", "token");
  const readRefused = async () => undefined; // a read never tells why it has found nothing
  host.storage.secure.get.mockImplementationOnce(readRefused).mockImplementationOnce(readRefused);
  // Each empty read is followed by a refused `getAll`, which triggers the pause; the third read
  // finds the token.
  host.storage.getAll.mockImplementationOnce(refused).mockImplementationOnce(refused);
  const value = createPatientApi(host).storage.secure.get("session");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await value).toBe("token");
  expect(await createPatientApi(host).storage.secure.get("other")).toBeUndefined();
});
