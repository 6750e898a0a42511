/** Everything that a caller of the versioned API can be allowed to do. */
export const SCOPES = Object.freeze({
  ASSETS_READ: "assets.read",
  ASSETS_WRITE: "assets.write",
  ASSETS_DELETE: "assets.delete",
  ASSETS_IMPORT: "assets.import",
  ASSETS_EXPORT: "assets.export",
  TASKS_CREATE: "tasks.create",
  TASKS_READ: "tasks.read",
  TASKS_CANCEL: "tasks.cancel",
  TASKS_RETRY: "tasks.retry",
  WORKERS_REGISTER: "workers.register",
  WORKERS_LEASE: "workers.lease",
  WORKERS_RENEW: "workers.renew",
  WORKERS_REPORT: "workers.report",
  PLUGINS_READ: "plugins.read",
  PLUGINS_MANAGE: "plugins.manage",
  PLUGINS_INSTALL: "plugins.install",
  CAPABILITIES_READ: "capabilities.read",
  AI_INVOKE: "ai.invoke",
  AI_PROVIDERS_READ: "ai.providers.read",
  AI_PROVIDERS_MANAGE: "ai.providers.manage",
  SETTINGS_READ: "settings.read",
  SETTINGS_WRITE: "settings.write",
  USERS_READ: "users.read",
  USERS_MANAGE: "users.manage",
} as const);

export type Scope = (typeof SCOPES)[keyof typeof SCOPES];

/** In the order of the catalogue, which lists of scopes keep. */
export const SCOPE_VALUES: readonly Scope[] = Object.freeze(Object.values(SCOPES));

export function isKnownScope(value: unknown): value is Scope {
  return (SCOPE_VALUES as readonly unknown[]).includes(value);
}
