import { isPlainRecord, nameIsOneOf, ownField } from "../../../common/exact-record.ts";
import { orFail } from "../../../common/fixed-failures.ts";
import { copyPlain } from "../../../common/plain-copy.ts";
import type { AiProfiles } from "./ai-profiles.ts";
import { gatewayFailures } from "./gateway-failures.ts";

/** What a caller wants to have done, by purpose. Whatever else a request says has no effect. */
export interface ModelGatewayRequest {
  readonly profileId: string;
  readonly capability: string;
  readonly input: unknown;
}

/** A request that has been admitted, with the ids of those who can meet it, the first choice first. */
export interface AdmittedRequest extends ModelGatewayRequest {
  readonly providerIds: readonly string[];
}

/** Who is asked, how often and with which login isn't the caller's business. */
const CONTROLS = `
  apikey audit delay deadline refreshtoken authorization credentials endpoint fallback attempt maxattempts
  maxprovidercandidates privatekey providerid providercandidates proxyauthorization priority retry retryafter
  retrybasedelayms retrymaxdelayms retrypolicy secret health logger persistence recordusage routing timeoutms timer timers
  usagerecorder usagesink
`;
const MAX_DEPTH = 200;
const isControl = nameIsOneOf(CONTROLS);
const isStreamControl = nameIsOneOf(`${CONTROLS} callback iterator stream streaming structuredoutput usage`);

/** Admits a request when its profile has the capability, and copies its input: later changes reach no provider. */
export function admitRequest(
  request: unknown,
  { profiles, maxProviders, isStream = false }: { profiles: AiProfiles; maxProviders: number; isStream?: boolean },
): AdmittedRequest {
  const { profileId, capability, input } = readMembers(request);
  const { id, required, optional, providers, providerCandidates } = profiles.resolve(profileId);
  const wanted = typeof capability === "string" ? capability.trim() : "";
  if (![...required, ...optional].includes(wanted)) throw gatewayFailures.capability_denied();
  const firstChoice = providers[wanted];
  if (!firstChoice) throw gatewayFailures.provider_unavailable();
  const choices = new Set([firstChoice, ...providerCandidates[wanted]!]);
  const rules = { maxDepth: MAX_DEPTH, allowsRepeats: true, isForbidden: isStream ? isStreamControl : isControl };
  return {
    profileId: id,
    capability: wanted,
    input: orFail(gatewayFailures.request_invalid, () => copyPlain(input, rules)),
    providerIds: [...choices].slice(0, maxProviders),
  };
}

function readMembers(request: unknown) {
  if (!isPlainRecord(request)) throw gatewayFailures.request_invalid();
  const [profileId, capability, input] = ["profileId", "capability", "input"].map((name) => ownField(request, name));
  if ([profileId, capability, input].includes(undefined)) throw gatewayFailures.request_invalid();
  return { profileId, capability, input };
}
