/*
 * Registers channels and formats in the real registry and checks what comes back, what is refused
 * and how the revision moves. The tests share that registry's state and leave no entries behind:
 * the first removes its owner's, the refused calls enter nothing, and the last uses the remover it
 * was given. Revisions are therefore compared with one read shortly before, not with a fixed
 * number.
 */
import { expect, test } from "vitest";
import type { ChannelReadiness } from "../../common/product/readiness.ts";
import {
  getProductPackChannel,
  getProductPackFormat,
  getProductPackRegistryRevision,
  listProductPackChannels,
  registerProductPackChannel,
  registerProductPackFormat,
  unregisterProductPackOwner,
} from "./productpack-registry.ts";

/**
 * The registry asks only that this is a function; no test here calls it.
 */
const validate = () => ({}) as ChannelReadiness;

test("a plug-in's channels and formats come and go together, and nobody takes another's place", () => {
  const owner = "my-shop";
  registerProductPackChannel(" Shop.A ", validate, { owner });
  registerProductPackChannel("shop.b", validate, { owner });
  // "1" becomes the number 1 and falls together with the first entry, while 2.5 and -1 are
  // dropped, which leaves 1 and 3.
  registerProductPackFormat("shop.pack", { owner, majorVersions: [1, "1", 2.5, -1, 3] });
  expect(getProductPackChannel("SHOP.A ")).toMatchObject({ id: "shop.a", label: "shop.a", owner, version: "1.0.0" });
  expect(getProductPackFormat("shop.pack")?.majorVersions).toEqual([1, 3]);
  expect(() => registerProductPackChannel("shop.a", validate)).toThrow(
    'ProductPack channel "shop.a" is already registered.',
  );
  // Setting a key that a Map already has keeps its place, so "shop.a" still comes before "shop.b"
  // below.
  registerProductPackChannel("shop.a", validate, { owner, replace: true });
  const own = listProductPackChannels().filter((channel) => channel.owner === owner);
  expect(own.map(({ id }) => id)).toEqual(["shop.a", "shop.b"]);

  const revision = getProductPackRegistryRevision();
  expect(unregisterProductPackOwner(" my-shop ")).toEqual({ channels: 2, formats: 1 });
  expect(unregisterProductPackOwner("core")).toEqual({ channels: 0, formats: 0 });
  // Three entries went in one call, which counts as one change. The call for "core" removed
  // nothing and adds none.
  expect(getProductPackRegistryRevision()).toBe(revision + 1);
});

/**
 * 129 characters are one more than an id may have. The empty list of versions is taken as given
 * and not replaced by the default of 1.
 */
const refusals: [what: string, register: () => unknown, message: string][] = [
  ["an id that is too long", () => registerProductPackChannel("x".repeat(129), validate), "channel id is invalid."],
  ["an id that begins with a dot", () => registerProductPackFormat(".x", {}), "ProductPack schema is invalid."],
  ["no version", () => registerProductPackFormat("x", { majorVersions: [] }), "at least one major version."],
];
for (const [what, register, message] of refusals) {
  test(`${what} is refused and changes nothing`, () => {
    const revision = getProductPackRegistryRevision();
    expect(register).toThrow(message);
    expect(getProductPackRegistryRevision()).toBe(revision);
  });
}

test("what was registered can be removed once", () => {
  const remove = registerProductPackChannel("for-a-moment", validate);
  const revision = getProductPackRegistryRevision();
  expect([remove(), remove()]).toEqual([true, false]);
  expect(getProductPackRegistryRevision()).toBe(revision + 1);
});
