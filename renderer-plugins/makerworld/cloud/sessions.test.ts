import { expect, test } from "vitest";
import { startPlugin } from "../host-stand-in.ts";
import { accountKey, pendingKey, sessionKey } from "./sessions.ts";

const session = { accessToken: "new", refreshToken: "again" };
const [secret, name] = [sessionKey("global"), accountKey("global")];

test("a sign-in stores the session apart from the account's name", async () => {
  const { plugin, host } = await startPlugin();
  host.stored.set(pendingKey("global"), { email: "ada" });
  expect(await plugin._saveSession("global", "ada", session)).toBe(true);
  expect(host.secrets.get(secret)).toEqual({ ...session, savedAt: expect.any(Number) });
  expect([...host.stored]).toEqual([[name, { email: "ada", savedAt: expect.any(Number) }]]);
});

for (const signedIn of [["global"], []] as const) {
  test(`a sign-in that is given up on the way leaves ${signedIn.length ? "the earlier account" : "nobody"} signed in`, async () => {
    const { plugin, host } = await startPlugin({ signedIn });
    const before = [[...host.secrets], [...host.stored]];
    const context = plugin._authContext();
    host.storage.set.mockImplementationOnce(async (key, value) => {
      plugin._loginRegion = "china";
      return host.stored.set(key, value);
    });
    expect(await plugin._saveSession("global", "ada", session, context.current)).toBe(false);
    expect([[...host.secrets], [...host.stored]]).toEqual(before);
  });
}

test("a failed write puts back what was there, and keeps no later sign-in from being stored", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["global"] });
  const before = host.secrets.get(secret);
  host.storage.set.mockRejectedValueOnce(new Error("full"));
  const [failed, next] = await Promise.allSettled([
    plugin._saveSession("global", "ada", session),
    plugin._saveSession("china", "bob", session),
  ]);
  expect(failed).toMatchObject({ reason: { message: "AUTH_SESSION_WRITE_FAILED" } });
  expect(next).toMatchObject({ value: true });
  expect(host.secrets.get(secret)).toEqual(before);
});

test("when nothing can be put back, no account is used any more", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["global", "china"] });
  host.storage.set.mockRejectedValue(new Error("broken"));
  await expect(plugin._saveSession("global", "ada", session)).rejects.toThrow("AUTH_SESSION_RECOVERY_REQUIRED");
  expect(plugin._state.china.loggedIn).toBe(false);
  await expect(plugin._bambuJson("/v1/a")).rejects.toThrow("AUTH_SESSION_RECOVERY_REQUIRED");
  await expect(plugin._saveSession("china", "bob", session)).rejects.toThrow("AUTH_SESSION_RECOVERY_REQUIRED");
  expect(host.outside).not.toHaveBeenCalled();
});
