/*
 * Reads and writes a plug-in's values on the server, under a path that holds its id. One function
 * builds the three operations for plain values and for secrets; just the path differs, and both
 * need the same storage permissions.
 */
import { address, type PluginHost } from "./plugin-host.ts";

/** What the plug-in keeps for itself: values of any kind and, apart from them, secrets. */
export function createStorage(host: PluginHost) {
  const { id } = host.manifest;
  return {
    ...valuesAt(host, (key) => address`/api/plugin-storage/${id}/${key}`),
    async getAll() {
      host.requirePermission("storage:read");
      return host.request("GET", address`/api/plugin-storage/${id}`);
    },
    secure: valuesAt(host, (key) => address`/api/plugin-storage/${id}/secure/${key}`),
  };
}

function valuesAt(host: PluginHost, placeOf: (key: string) => string) {
  return {
    /** Undefined also when the value can't be read. */
    async get(key: string): Promise<unknown> {
      // Stands outside the catch below, so a missing permission still rejects, while a failed
      // request turns into undefined.
      host.requirePermission("storage:read");
      const answer = await host.request<{ value: unknown }>("GET", placeOf(key)).catch(() => undefined);
      return answer?.value;
    },
    async set(key: string, value: unknown, expiresAt: string | null = null) {
      host.requirePermission("storage:write");
      // Only undefined and null become null; false, 0 and an empty text are stored as they are.
      // Without the null, JSON would leave the field out.
      return host.request("PUT", placeOf(key), { value: value ?? null, expiresAt });
    },
    async delete(key: string) {
      host.requirePermission("storage:write");
      return host.request("DELETE", placeOf(key));
    },
  };
}
