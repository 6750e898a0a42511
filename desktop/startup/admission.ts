import { verifyBuild } from "../../server/access/build-manifest.ts";
import type { BuildIdentity } from "../../server/access/runtime-identity.ts";
import { assertPortFree } from "./port-probe.ts";

interface AdmissionOptions {
  application: string;
  packaged: boolean;
  version: string;
  env: NodeJS.ProcessEnv;
  port: number;
  /** Answers false when another launch takes this one's place. */
  acquireLock: (build: BuildIdentity) => Promise<boolean>;
}

/** Lets the launch go on with a build that is whole and a port that is free. Answers null when it isn't needed. */
export async function admitDesktop(options: AdmissionOptions): Promise<BuildIdentity | null> {
  validateDesktopEnvironment(options.env);
  const build = verifyBuild(options.application, options.packaged, options.version);
  if (!(await options.acquireLock(build))) return null;
  await assertPortFree(options.port);
  return build;
}

/** The window knows the server by one address and shows only pages that are built. */
function validateDesktopEnvironment({ PORT, PLIVORA_HOST, PLIVORA_DEV_PAGE }: NodeJS.ProcessEnv): void {
  const isUsual = (PORT || "3456") === "3456" && (PLIVORA_HOST || "127.0.0.1") === "127.0.0.1";
  if (!isUsual || PLIVORA_DEV_PAGE === "1") throw new Error("DESKTOP_ENVIRONMENT_UNVERIFIED");
}
