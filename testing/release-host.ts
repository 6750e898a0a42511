import { readFileSync } from "node:fs";
import { join } from "node:path";
import { digest } from "../server/files/exact-folder.ts";
import { createTestFolder } from "./folders.ts";
import type { openOutsideWorld } from "./outside-world.ts";
import { type createSigningKey, writePluginZip } from "./plugin-package.ts";

export const RELEASE_HOST = "plugins.plivora.invalid";

/**
 * Plays the host that offers plug-ins, whose packages the key signs. `packages` has what it sends for each; tests may put
 * something else there.
 */
export function playReleaseHost(
  outside: Awaited<ReturnType<typeof openOutsideWorld>>,
  key: ReturnType<typeof createSigningKey>,
) {
  const host = outside.host(RELEASE_HOST);
  const packages = new Map<string, Buffer>();
  const catalog = { catalogVersion: 1, product: "plivora", generatedAt: "2026-01-01", plugins: [] as object[] };
  host.get("/plugins/index.json", (_req, res) => void res.json(catalog));
  host.get("/plugins/official/:id", (req, res) => void res.send(packages.get(req.params.id)));
  return { host, packages, catalog, offer };

  /** Adds a plug-in of version 2.0.0; `release` stands over what the catalogue says of the package. */
  function offer(manifest: { id: string; [member: string]: unknown }, release?: object): void {
    const { id, dependencies } = manifest;
    const path = writePluginZip(join(createTestFolder(), "a.zip"), {
      manifest: { version: "2.0.0", ...manifest },
      key,
    });
    const content = readFileSync(path);
    packages.set(id, content);
    const stable = {
      version: "2.0.0",
      packageUrl: `https://${RELEASE_HOST}/plugins/official/${id}`,
      sha256: digest(content).toUpperCase(),
      bytes: content.length,
      signatureKeyId: key.keyId,
      releaseDate: "2026-01-01",
      dependencies,
      ...release,
    };
    catalog.plugins.push({ id, name: id, channels: { stable } });
  }
}
