import type { Request } from "express";
import { ANONYMOUS_PRINCIPAL, createPrincipal, type Principal } from "./principal.ts";
import { isLoopbackRequest } from "./request-authority.ts";
import { API_KEY_SCOPE_PROFILE, DESKTOP_SCOPE_PROFILE, mapPluginPermissionsToScopes } from "./scope-profiles.ts";

const PROVED = { authenticated: true, trusted: true };

/**
 * Who calls the versioned API, by what the layers before it have proved. Plug-ins and agents run on this computer, too:
 * they are asked for first, so that they never get the rights of its user.
 */
export function resolvePrincipal(request: Request): Principal {
  return pluginOf(request) ?? agentOf(request) ?? localUserOf(request) ?? ANONYMOUS_PRINCIPAL;
}

function pluginOf({ pluginSession }: Request): Principal | null {
  if (!pluginSession) return null;
  const { id: sessionId, pluginId, userId, tenantId, workspaceId, permissions } = pluginSession;
  const scopes = mapPluginPermissionsToScopes(permissions);
  return createPrincipal({
    ...PROVED,
    type: "plugin",
    id: pluginId,
    authMethod: "plugin-session",
    userId: userId || "local-user",
    tenantId,
    workspaceId,
    sessionId,
    scopes,
  });
}

function agentOf({ trustedAgent }: Request): Principal | null {
  if (!trustedAgent) return null;
  const scopes = API_KEY_SCOPE_PROFILE;
  return createPrincipal({ ...PROVED, type: "service", id: "mcp-api-key", authMethod: "api-key", scopes });
}

function localUserOf(request: Request): Principal | null {
  if (!isLoopbackRequest(request)) return null;
  const userId = "local-user";
  const scopes = DESKTOP_SCOPE_PROFILE;
  return createPrincipal({ ...PROVED, type: "desktop", id: "local-desktop", authMethod: "loopback", userId, scopes });
}
