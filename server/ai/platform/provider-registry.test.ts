import { expect, test } from "vitest";
import { createAiProfiles } from "./ai-profiles.ts";
import { createProviderRegistry } from "./provider-registry.ts";

const failure = (code: string) => expect.objectContaining({ code });

test("whoever came first is the first choice, and the others follow by priority", () => {
  const registry = createProviderRegistry();
  registry.register({ id: " a ", capabilities: ["ai.chat", " ai.chat ", "ai.vision"] });
  registry.register({ id: "b", capabilities: ["ai.chat"], priority: 10 });
  registry.register({ id: "c", capabilities: ["ai.chat"] });
  expect(registry.get("a")).toEqual({ id: "a", capabilities: ["ai.chat", "ai.vision"], priority: 0 });
  expect(registry.resolve(" ai.chat ").id).toBe("a");
  expect(registry.resolveCandidates("ai.chat").map(({ id }) => id)).toEqual(["b", "a", "c"]);
  expect(registry.list("ai.vision").map(({ id }) => id)).toEqual(["a"]);
  expect(registry.resolve("ai.chat", "c").id).toBe("c");

  const profiles = createAiProfiles(registry);
  expect(profiles.resolve("agent")).toEqual({
    id: "agent",
    required: ["ai.chat"],
    optional: ["ai.tool_calls"],
    providers: { "ai.chat": "a" },
    providerCandidates: { "ai.chat": ["b", "a", "c"] },
  });
  expect(() => profiles.resolve("seo")).toThrow(failure("ai_profile_required_capability_unavailable"));
  expect(() => profiles.resolve("translate")).toThrow(failure("ai_profile_not_found"));
  expect(() => profiles.resolve("Chat")).toThrow(failure("ai_profile_invalid"));
});

test("nobody serves what their registration doesn't say", () => {
  const registry = createProviderRegistry();
  registry.register({ id: "a", capabilities: ["ai.vision"] });
  expect(() => registry.resolve("ai.chat", "a")).toThrow("Provider does not declare the required capability.");
  expect(() => registry.resolve("ai.chat")).toThrow("No provider declares the required capability.");
  expect(() => registry.resolve("ai.chat", "b")).toThrow(failure("provider_not_found"));
  expect(() => registry.list("ai chat")).toThrow(failure("provider_capability_invalid"));
});

const capabilities = ["ai.chat"];
const refused: [registration: unknown, code: string][] = [
  [[], "provider_invalid"],
  [{ id: "A", capabilities }, "provider_id_invalid"],
  [{ id: "a".repeat(97), capabilities }, "provider_id_invalid"],
  [{ id: "a", capabilities: [] }, "provider_capabilities_invalid"],
  [{ id: "a", capabilities: [" "] }, "provider_capabilities_invalid"],
  [{ id: "a", capabilities, priority: 1001 }, "provider_priority_invalid"],
  [{ id: "a", capabilities, priority: "5" }, "provider_priority_invalid"],
  [{ id: "known", capabilities }, "provider_duplicate"],
];
for (const [registration, code] of refused) {
  test(`${JSON.stringify(registration).slice(0, 60)} isn't registered`, () => {
    const registry = createProviderRegistry();
    registry.register({ id: "known", capabilities });
    expect(() => registry.register(registration)).toThrow(failure(code));
    expect(registry.list()).toHaveLength(1);
  });
}
