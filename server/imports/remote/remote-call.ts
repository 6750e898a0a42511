import type { EventActor } from "../../../common/asset-events.ts";
import type { RemoteOutcome } from "./remote-asset-records.ts";

/** A plug-in's request, once it may be carried out. */
export interface RemoteCall {
  planId: string;
  /** The plug-in. */
  actor: EventActor;
  allowedDomains: readonly string[];
  /** Due before each download: throws when the import is to be cancelled. */
  passCheckPoint: () => void;
}

export interface RemoteAnswer {
  status: number;
  body: object;
  outcome: RemoteOutcome;
}

/** Its site offers print profiles beside the models, which may fail by themselves. */
export const MAKERWORLD_PLUGIN = "makerworld";
