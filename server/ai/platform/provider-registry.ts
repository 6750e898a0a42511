import { trimmed } from "../../../common/import-contract-values.ts";

/** Who can answer, and what. It holds nothing by which a provider could be called. */
export interface ProviderRecord {
  readonly id: string;
  readonly capabilities: readonly string[];
  /** The highest is asked first. */
  readonly priority: number;
}

export type ProviderRegistry = ReturnType<typeof createProviderRegistry>;

export const PROVIDER_ID = /^[a-z0-9][a-z0-9._-]{0,95}$/;
export const CAPABILITY = /^[a-z][a-z0-9]*(?:[._-][a-z0-9]+)*$/;
const MAX_PRIORITY = 1_000;

const refused = (code: string, message: string) => Object.assign(new Error(message), { code: `provider_${code}` });
const notARecord = () => refused("invalid", "Provider registration must be an object.");
const idInvalid = () => refused("id_invalid", "Provider id is invalid.");
const noCapabilities = () => refused("capabilities_invalid", "Provider capabilities must be a non-empty array.");
const badCapability = () => refused("capabilities_invalid", "Provider capabilities contain an invalid value.");
const priorityInvalid = () => refused("priority_invalid", "Provider priority is invalid.");
const capabilityInvalid = () => refused("capability_invalid", "Provider capability is invalid.");
const duplicate = () => refused("duplicate", "Provider id is already registered.");
const notFound = () => refused("not_found", "Provider is not registered.");
const notDeclared = () => refused("capability_denied", "Provider does not declare the required capability.");
const nobodyDeclares = () => refused("capability_denied", "No provider declares the required capability.");

/** Knows which provider may serve what: only what its own registration says. */
export function createProviderRegistry() {
  const providers = new Map<string, ProviderRecord>();
  return Object.freeze({ register, list, get, resolve, resolveCandidates });

  function register(registration: unknown): ProviderRecord {
    const provider = readRegistration(registration);
    if (providers.has(provider.id)) throw duplicate();
    providers.set(provider.id, provider);
    return provider;
  }

  /** In the order in which they came; with a capability, only those that declare it. */
  function list(capability?: unknown): readonly ProviderRecord[] {
    return Object.freeze(capability === undefined ? [...providers.values()] : declaring(capability));
  }

  function get(id: unknown): ProviderRecord {
    const provider = providers.get(String(id ?? ""));
    if (!provider) throw notFound();
    return provider;
  }

  /** The given provider, else the one that came first, whatever the priorities. */
  function resolve(capability: unknown, providerId?: unknown): ProviderRecord {
    const able = declaring(capability);
    if (providerId !== undefined) {
      const chosen = get(providerId);
      if (!able.includes(chosen)) throw notDeclared();
      return chosen;
    }
    if (!able[0]) throw nobodyDeclares();
    return able[0];
  }

  /** All who declare the capability, the best first. */
  function resolveCandidates(capability: unknown): readonly ProviderRecord[] {
    const able = declaring(capability);
    if (able.length === 0) throw nobodyDeclares();
    return Object.freeze(able.sort((one, other) => other.priority - one.priority));
  }

  function declaring(capability: unknown): ProviderRecord[] {
    const name = trimmed(capability);
    if (!CAPABILITY.test(name)) throw capabilityInvalid();
    return [...providers.values()].filter(({ capabilities }) => capabilities.includes(name));
  }
}

function readRegistration(registration: unknown): ProviderRecord {
  if (typeof registration !== "object" || registration === null || Array.isArray(registration)) throw notARecord();
  const { id: givenId, capabilities: names, priority = 0 } = registration as Record<string, unknown>;
  const id = trimmed(givenId);
  if (!PROVIDER_ID.test(id)) throw idInvalid();
  if (!Array.isArray(names) || names.length === 0) throw noCapabilities();
  const capabilities = Object.freeze([...new Set(names.map(trimmed))]);
  if (!capabilities.every((name) => CAPABILITY.test(name))) throw badCapability();
  if (!Number.isInteger(priority) || Math.abs(priority as number) > MAX_PRIORITY) throw priorityInvalid();
  return Object.freeze({ id, capabilities, priority: priority as number });
}
