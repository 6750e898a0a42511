import { SCOPE_VALUES, SCOPES, type Scope } from "./scopes.ts";

/** The user at this computer. Named one by one, so that a new scope is nobody's until someone grants it here. */
export const DESKTOP_SCOPE_PROFILE = profile([
  SCOPES.ASSETS_READ,
  SCOPES.ASSETS_WRITE,
  SCOPES.ASSETS_DELETE,
  SCOPES.ASSETS_IMPORT,
  SCOPES.ASSETS_EXPORT,
  SCOPES.TASKS_CREATE,
  SCOPES.TASKS_READ,
  SCOPES.TASKS_CANCEL,
  SCOPES.TASKS_RETRY,
  SCOPES.WORKERS_REGISTER,
  SCOPES.WORKERS_LEASE,
  SCOPES.WORKERS_RENEW,
  SCOPES.WORKERS_REPORT,
  SCOPES.PLUGINS_READ,
  SCOPES.PLUGINS_MANAGE,
  SCOPES.PLUGINS_INSTALL,
  SCOPES.CAPABILITIES_READ,
  SCOPES.AI_INVOKE,
  SCOPES.AI_PROVIDERS_READ,
  SCOPES.AI_PROVIDERS_MANAGE,
  SCOPES.SETTINGS_READ,
  SCOPES.SETTINGS_WRITE,
  SCOPES.USERS_READ,
  SCOPES.USERS_MANAGE,
]);

/** An outside agent that knows the configured key. */
export const API_KEY_SCOPE_PROFILE = profile([
  SCOPES.ASSETS_READ,
  SCOPES.ASSETS_WRITE,
  SCOPES.ASSETS_DELETE,
  SCOPES.CAPABILITIES_READ,
  SCOPES.AI_INVOKE,
]);

/** What each permission of a plug-in's manifest amounts to; permissions that aren't named grant nothing. */
const PLUGIN_PERMISSION_SCOPE_MAP: Readonly<Record<string, readonly Scope[]>> = Object.freeze({
  "models:read": profile([SCOPES.ASSETS_READ]),
  "models:write": profile([SCOPES.ASSETS_WRITE]),
  "models:delete": profile([SCOPES.ASSETS_DELETE]),
  "collections:read": profile([SCOPES.ASSETS_READ]),
  "collections:write": profile([SCOPES.ASSETS_WRITE]),
  "workflows:orchestrate": profile([
    SCOPES.CAPABILITIES_READ,
    SCOPES.TASKS_CREATE,
    SCOPES.TASKS_READ,
    SCOPES.TASKS_CANCEL,
    SCOPES.TASKS_RETRY,
  ]),
  "agent:tools": profile([SCOPES.AI_INVOKE]),
});

export function mapPluginPermissionsToScopes(permissions: unknown): readonly Scope[] {
  if (!Array.isArray(permissions)) return profile([]);
  const known = permissions.filter(
    (name) => typeof name === "string" && Object.hasOwn(PLUGIN_PERMISSION_SCOPE_MAP, name),
  );
  return profile(known.flatMap((name) => PLUGIN_PERMISSION_SCOPE_MAP[name]!));
}

function profile(granted: readonly Scope[]): readonly Scope[] {
  return Object.freeze(SCOPE_VALUES.filter((scope) => granted.includes(scope)));
}
