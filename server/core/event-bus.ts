import type { Database } from "better-sqlite3";
import {
  type EventActor,
  isAssetEventType,
  normalizeAssetEventPayload,
  normalizeEventActor,
} from "../../common/asset-events.ts";
import type { EventEnvelope } from "./event-envelope.ts";
import { createEventWriter, isStoredEventType } from "./stored-events.ts";

type EventHandler = (event: EventEnvelope) => void;

/** Hands events on at once. The name "*" stands for every event, any other for exactly one type. */
export interface EventBus {
  subscribe(name: string, handler: EventHandler): void;
  unsubscribe(name: string, handler: EventHandler): void;
  publish(event: EventEnvelope): void;
}

/** Announces one change. The actor comes as two texts, or as one record in the place of the first. */
export type EmitEvent = (
  type: string,
  actorType?: string | Partial<EventActor> | null,
  actorId?: string | null,
  payload?: unknown,
  options?: { persist?: boolean },
) => void;

const MANY_SUBSCRIBERS = 500;

export function createEventBus(): EventBus {
  const handlersOf = new Map<string, EventHandler[]>();
  return { subscribe, unsubscribe, publish };

  function subscribe(name: string, handler: EventHandler) {
    const handlers = [...(handlersOf.get(name) ?? []), handler];
    handlersOf.set(name, handlers);
    if (handlers.length === MANY_SUBSCRIBERS + 1) {
      console.warn(`[events] more than ${MANY_SUBSCRIBERS} subscribers to "${name}": are some never removed?`);
    }
  }

  function unsubscribe(name: string, handler: EventHandler) {
    const remaining = (handlersOf.get(name) ?? []).filter((one) => one !== handler);
    if (remaining.length > 0) handlersOf.set(name, remaining);
    else handlersOf.delete(name);
  }

  function publish(event: EventEnvelope) {
    for (const name of ["*", event.type]) {
      for (const handler of handlersOf.get(name) ?? []) handler(event);
    }
  }
}

export function createEmitEvent({ db, bus }: { db: Database; bus: EventBus }): EmitEvent {
  const storeEvent = createEventWriter(db);
  const nextMoment = createEventClock();
  return function emitEvent(type, actorType, actorId, payload, options) {
    const event = toEnvelope(type, normalizeEventActor(actorType, actorId), payload, nextMoment());
    bus.publish(event);
    if (options?.persist === false || !isStoredEventType(type)) return;
    try {
      storeEvent(event);
    } catch {
      // Everyone who listens has the event already; a full or locked database must not undo the caller's work.
    }
  };
}

/** No two events share a moment: a client that returns with its last id must miss none of a burst. */
function createEventClock(): () => string {
  let last = 0;
  return () => {
    last = Math.max(Date.now(), last + 1);
    return new Date(last).toISOString();
  };
}

function toEnvelope(type: string, actor: EventActor, given: unknown, ts: string): EventEnvelope {
  const payload = isAssetEventType(type) ? normalizeAssetEventPayload(type, given) : given;
  const { eventVersion = null, eventContract = null } = Object(payload) as Partial<EventEnvelope>;
  return {
    type,
    actorType: actor.type,
    actorId: actor.id,
    actor,
    payload,
    data: payload,
    eventVersion,
    eventContract,
    ts,
  };
}
