import { chmodSync } from "node:fs";
import { join } from "node:path";
import { findBrowser } from "../desktop/toolkit/browser/find-browser.ts";
import { type CertificateAuthority, trustAuthority } from "./certificates.ts";
import { setEnvironment } from "./environment.ts";
import { createTestFolder, putFile } from "./folders.ts";
import "./outside-route.mjs";

/**
 * Leads what this process, and whatever it starts from now on, sends to outside hosts to a port of this machine instead;
 * answers how to end that.
 */
export function leadOutsideTo(port: number, authority: CertificateAuthority): () => void {
  const { NODE_OPTIONS = "" } = process.env;
  const browser = findBrowser();
  const restoreEnvironment = setEnvironment({
    PLIVORA_OUTSIDE_PORT: String(port),
    HTTP_PROXY: "", // the developer's own proxy has no part in it
    HTTPS_PROXY: "",
    NODE_OPTIONS: `${NODE_OPTIONS} --import=${new URL("outside-route.mjs", import.meta.url)}`,
    NODE_EXTRA_CA_CERTS: putFile(join(createTestFolder(), "authority.pem"), authority.certificate),
    ...(browser && { CHROMIUM_PATH: wrapBrowser(browser, port, authority) }),
  });
  const endTrust = trustAuthority(authority);
  return () => {
    restoreEnvironment();
    endTrust();
  };
}

/** A browser doesn't look at Node's settings, and who starts it needn't know its own. */
function wrapBrowser(browser: string, port: number, { keyDigest }: CertificateAuthority): string {
  const resolving = `--host-resolver-rules="MAP * 127.0.0.1:${port}, EXCLUDE 127.0.0.1, EXCLUDE localhost"`;
  const trusting = `--ignore-certificate-errors-spki-list=${keyDigest}`;
  const wrapper = join(createTestFolder(), "chromium");
  chmodSync(putFile(wrapper, `#!/bin/sh\nexec "${browser}" ${resolving} ${trusting} "$@"\n`), 0o755);
  return wrapper;
}
