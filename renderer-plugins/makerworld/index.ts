/*
 * Puts the plug-in together: the class holds the registry, and the methods of the imported objects
 * are copied onto its prototype, where they share one instance through this.
 */
import { agentTools } from "./agent-tools.ts";
import { cloudClient } from "./cloud/cloud-client.ts";
import { sessions } from "./cloud/sessions.ts";
import { updateCheck } from "./cloud/update-check.ts";
import { challengeRecovery } from "./downloads/challenge-recovery.ts";
import { downloadQueue } from "./downloads/download-queue.ts";
import { downloads } from "./downloads/downloads.ts";
import { drawer } from "./drawer/drawer.ts";
import { thumbnailLoader } from "./drawer/thumbnails.ts";
import { lifecycle } from "./lifecycle.ts";
import type { MakerWorld, MakerWorldState } from "./makerworld.ts";
import { signIn } from "./sign-in/sign-in.ts";

/** Searches MakerWorld beside the library, and brings designs in from there. */
class MakerWorldPlugin {
  readonly _reg: unknown;

  constructor(registry: unknown) {
    this._reg = registry;
  }
}

/**
 * A method of MakerWorld that no part brings doesn't compile. Where two parts use the same name,
 * the later one wins.
 */
const operations: Omit<MakerWorld, keyof MakerWorldState> = {
  ...lifecycle,
  ...agentTools,
  ...cloudClient,
  ...sessions,
  ...updateCheck,
  ...drawer,
  ...thumbnailLoader,
  ...challengeRecovery,
  ...signIn,
  ...downloads,
  ...downloadQueue,
};
Object.assign(MakerWorldPlugin.prototype, operations);

export default MakerWorldPlugin as new (
  registry: unknown,
) => MakerWorld;
