/*
 * Names the purposes that a model can be asked for, and finds who serves them. The profiles are a
 * fixed table of frozen objects, built when the module loads; the registry is asked anew at each
 * `resolve`, so no provider is remembered here. The gateway resolves a request's profile before it
 * looks at the capability that the caller wants.
 */
import type { ProviderRegistry } from "./provider-registry.ts";

/** A purpose, and what its provider must be able to do. */
export interface AiProfile {
  readonly id: string;
  readonly required: readonly string[];
  readonly optional: readonly string[];
}

/** A profile with the ids of who serves it now, for each capability. */
export interface ProfileResolution extends AiProfile {
  readonly providers: Readonly<Record<string, string>>;
  readonly providerCandidates: Readonly<Record<string, readonly string[]>>;
}

export type AiProfiles = ReturnType<typeof createAiProfiles>;

export const AI_PROFILES: ReadonlyMap<string, AiProfile> = new Map(
  [
    profile("chat", ["ai.chat"]),
    profile("agent", ["ai.chat"], ["ai.tool_calls"]),
    profile("seo", ["ai.chat", "ai.structured_output"]),
    profile("ocr-translation", ["ai.vision", "translation.text", "ai.structured_output"]),
    profile("vision", ["ai.vision"]),
    profile("embedding", ["ai.embedding"]),
  ].map((one) => [one.id, one]),
);
/**
 * Lower-case words joined by single hyphens, the first starting with a letter: "ocr-translation"
 * passes, "Chat" and "a--b" don't.
 */
const PROFILE_ID = /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/;

const refused = (code: string, message: string) => Object.assign(new Error(message), { code: `ai_profile_${code}` });
const idInvalid = () => refused("invalid", "AI profile id is invalid.");
const notDefined = () => refused("not_found", "AI profile is not defined.");
const notServed = () =>
  refused("required_capability_unavailable", "AI profile has an unavailable required capability.");

/** Finds the providers for a purpose among those that are registered at the moment. */
export function createAiProfiles(registry: ProviderRegistry) {
  return Object.freeze({ list: () => Object.freeze([...AI_PROFILES.values()]), get, resolve });

  function resolve(id: unknown): ProfileResolution {
    const profile = get(id);
    const isServed = (capability: string) => registry.list(capability).length > 0;
    // One gap spoils the whole profile: "seo" can't be used even for `ai.chat` while nobody offers
    // `ai.structured_output`.
    if (!profile.required.every(isServed)) throw notServed();
    // An optional capability that nobody serves gets no key. With only `ai.chat` registered,
    // "agent" resolves without `ai.tool_calls`, and the gateway reports a request for that as
    // `provider_unavailable`.
    const served = [...profile.required, ...profile.optional.filter(isServed)];
    const forEach = <Found>(find: (capability: string) => Found) =>
      Object.freeze(Object.fromEntries(served.map((capability) => [capability, find(capability)])));
    return Object.freeze({
      ...profile,
      providers: forEach((capability) => registry.resolve(capability).id),
      providerCandidates: forEach((capability) =>
        Object.freeze(registry.resolveCandidates(capability).map((provider) => provider.id)),
      ),
    });
  }
}

function get(id: unknown): AiProfile {
  if (typeof id !== "string" || !PROFILE_ID.test(id)) throw idInvalid();
  const profile = AI_PROFILES.get(id);
  if (!profile) throw notDefined();
  return profile;
}

/**
 * Freezing the lists too lets `get` and `list` hand out the table's own objects uncopied.
 * `AI_PROFILES` can call this further up because function declarations are hoisted.
 */
function profile(id: string, required: readonly string[], optional: readonly string[] = []): AiProfile {
  return Object.freeze({ id, required: Object.freeze(required), optional: Object.freeze(optional) });
}
