/**
 * Turns loosely typed input into a frozen record of who calls. createPrincipal replaces an
 * unusable member with a default instead of refusing the input. The flags build on one another: an
 * anonymous caller is never authenticated, and one who isn't authenticated is never trusted.
 */
const PRINCIPAL_TYPES = ["anonymous", "desktop", "plugin", "service", "worker", "user"] as const;
const MAX_IDENTIFIER_LENGTH = 128;

/** Who calls the versioned API, how that was proved, and what the caller may do. */
export interface Principal {
  readonly type: (typeof PRINCIPAL_TYPES)[number];
  readonly id: string | null;
  readonly authenticated: boolean;
  readonly trusted: boolean;
  readonly authMethod: string;
  readonly userId: string | null;
  readonly tenantId: string | null;
  readonly workspaceId: string | null;
  readonly sessionId: string | null;
  readonly scopes: readonly string[];
}

/** Whatever can't be used falls back to the weaker value: a flag must be true itself, not only look like it. */
export function createPrincipal(input: { readonly [Field in keyof Principal]?: unknown } = {}): Principal {
  // An unknown type weakens the rest: { type: "root", authenticated: true, trusted: true } gives
  // an anonymous principal with both flags false.
  const type = PRINCIPAL_TYPES.find((known) => known === input.type) ?? "anonymous";
  const isAnonymous = type === "anonymous";
  const authenticated = input.authenticated === true && !isAnonymous;
  return Object.freeze({
    type,
    id: identifier(input.id) ?? (isAnonymous ? "anonymous" : null),
    authenticated,
    trusted: input.trusted === true && authenticated,
    authMethod: identifier(input.authMethod) ?? (authenticated ? "unknown" : "none"),
    userId: identifier(input.userId),
    tenantId: identifier(input.tenantId) ?? (isAnonymous ? null : "local"),
    workspaceId: identifier(input.workspaceId) ?? (isAnonymous ? null : "default"),
    sessionId: identifier(input.sessionId),
    scopes: scopeList(input.scopes),
  });
}

export const ANONYMOUS_PRINCIPAL = createPrincipal();

function scopeList(input: unknown): readonly string[] {
  const scopes = Array.isArray(input) ? input.map(identifier).filter((scope) => scope !== null) : [];
  // Frozen here because freezing the principal doesn't reach into the array. [" b", "a", "b", 3]
  // becomes ["a", "b"].
  return Object.freeze([...new Set(scopes)].sort());
}

function identifier(value: unknown): string | null {
  const text = typeof value === "string" ? value.trim() : "";
  // The length counts after trimming, and text that is too long is dropped whole, since a
  // shortened identifier could equal another one.
  return text !== "" && text.length <= MAX_IDENTIFIER_LENGTH ? text : null;
}
