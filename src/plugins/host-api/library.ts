/*
 * Turns calls about assets into requests to the server. Each operation names the permissions it
 * needs before it asks, so a refusal costs no request; as the operations are async, it arrives as
 * a rejected promise. The host then sends the request in the plug-in's name and answers the JSON.
 * Values that go into a path pass through address, which keeps each within one segment, and
 * optional filters pass through withQuery.
 */
import { ASSET_API_CONTRACT, ASSET_IMPORT_CONTRACT } from "../../../common/asset-contracts.ts";
import { address, type PluginHost, withQuery } from "./plugin-host.ts";

type Options = Readonly<Record<string, unknown>>;

/** The assets of the library. */
export function createModels(host: PluginHost) {
  return {
    contractVersion: ASSET_API_CONTRACT,
    list,
    search: list,
    async get(id: string) {
      host.requirePermission("models:read");
      return host.request("GET", address`/api/models/${id}`);
    },
    async create(data: Options) {
      host.requirePermission("models:write");
      return host.request("POST", "/api/models", data);
    },
    async update(id: string, data: Options) {
      host.requirePermission("models:write");
      return host.request("PATCH", address`/api/models/${id}`, data);
    },
    // Has a permission of its own: models:write alone is not enough to delete.
    async delete(id: string) {
      host.requirePermission("models:delete");
      return host.request("DELETE", address`/api/models/${id}`);
    },
    async getStats() {
      host.requirePermission("models:read");
      return host.request("GET", "/api/stats");
    },
    async listFiles(modelId: string) {
      host.requirePermission("files:read");
      return host.request("GET", address`/api/models/${modelId}/files`);
    },
    async importRemote(data: Options) {
      // All three must be declared. The error names the first one missing in this order, so a
      // plug-in with only models:write is told of files:write.
      host.requirePermission("models:write", "files:write", "network:fetch");
      // The operation stands behind the spread, so data can't turn the import into an attach,
      // which goes to the same address.
      return host.request("POST", "/api/assets/remote", { ...data, operation: "import" });
    },
    async downloadRemoteFiles(modelId: string, files: readonly unknown[]) {
      host.requirePermission("models:write", "files:write", "network:fetch");
      return host.request("POST", "/api/assets/remote", { operation: "attach", modelId, files });
    },
    metadata: createMetadata(host),
  };

  // Serves as search, too. Options that are null or undefined are left out of the query, and
  // without any the path has no question mark.
  async function list(options: Options = {}) {
    host.requirePermission("models:read");
    return host.request("GET", withQuery("/api/models", options));
  }
}

/** What the plug-in itself notes of assets. */
function createMetadata(host: PluginHost) {
  const { id } = host.manifest;
  // The key comes before the namespace among the parameters but after it in the path. The
  // plug-in's own id is always part of the path, so its notes stay apart from those of others.
  const placeOf = (assetId: string, key: string, namespace: string) =>
    address`/api/plugin-assets/${id}/${assetId}/metadata/${namespace}/${key}`;
  return {
    async list(assetId: string, namespace = "default") {
      host.requirePermission("models:read");
      return host.request("GET", withQuery(address`/api/plugin-assets/${id}/${assetId}/metadata`, { namespace }));
    },
    async get(assetId: string, key: string, namespace = "default") {
      host.requirePermission("models:read");
      // The server wraps the value in an object, as set does when it sends one; the plug-in gets
      // the bare value.
      const { value } = await host.request<{ value: unknown }>("GET", placeOf(assetId, key, namespace));
      return value;
    },
    async set(assetId: string, key: string, value: unknown, namespace = "default") {
      host.requirePermission("models:write");
      return host.request("PUT", placeOf(assetId, key, namespace), { value });
    },
    async delete(assetId: string, key: string, namespace = "default") {
      host.requirePermission("models:write");
      return host.request("DELETE", placeOf(assetId, key, namespace));
    },
  };
}

export function createAssets(host: PluginHost) {
  return {
    contractVersion: ASSET_IMPORT_CONTRACT,
    /** Each file with its `filename` and its `data` in base64. */
    async importFiles(files: readonly unknown[], options: Options = {}) {
      host.requirePermission("models:write", "files:write");
      // Checked after the permissions, so an empty array from a plug-in without files:write is
      // answered with the missing permission.
      if (!Array.isArray(files) || files.length === 0) throw new Error("files must be a non-empty array");
      // The checked files stand behind the options, so a field named files in there can't replace
      // them.
      return host.request("POST", "/api/assets/import", { ...options, files });
    },
  };
}
