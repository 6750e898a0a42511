import type { EventActor } from "../../common/asset-events.ts";

/** What listeners receive. One record serves them all: treat it as read-only. */
export interface EventEnvelope {
  type: string;
  actorType: string;
  actorId: string;
  actor: EventActor;
  payload: unknown;
  /** The payload once more; some listeners know it under this name. */
  data: unknown;
  eventVersion: unknown;
  eventContract: unknown;
  /** The moment of the event, which is also its id on the event stream. */
  ts: string;
}
