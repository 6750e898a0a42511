import type { Database } from "better-sqlite3";
import type { EmitEvent } from "../core/event-bus.ts";
import { type IsPluginReleaseAllowed, indexWaitingJobs } from "./next-job.ts";
import { createTaskLeases } from "./task-leases.ts";
import {
  listCapabilities,
  markAlive,
  type Registration,
  readHeartbeat,
  requireWorker,
  storeWorker,
} from "./worker-registry.ts";

export const CAPABILITY_CONTRACT = "plivora.capabilities.v1";

export interface CapabilityRuntimeOptions {
  db: Database;
  emitEvent?: EmitEvent;
  /** The tasks of other plug-ins wait. */
  isPluginReleaseAllowed?: IsPluginReleaseAllowed;
}

export type CapabilityRuntime = ReturnType<typeof createCapabilityRuntime>;

/**
 * Where workers meet the queue. A worker registers with the capabilities that it offers, leases waiting tasks whose type is
 * one of them, and reports how they go. Workers in this process call these functions; all others reach the same ones
 * through routes, so whatever comes in is checked here.
 */
export function createCapabilityRuntime({
  db,
  emitEvent = () => {},
  isPluginReleaseAllowed = () => false,
}: CapabilityRuntimeOptions) {
  indexWaitingJobs(db);
  return Object.freeze({
    listCapabilities: (capability?: string) => listCapabilities(db, capability),
    registerWorker,
    heartbeat,
    ...createTaskLeases({ db, emitEvent, isPluginReleaseAllowed }),
  });

  function registerWorker(registration: Registration) {
    const { worker, announce } = storeWorker({ db, emitEvent }, registration);
    announce();
    return worker;
  }

  function heartbeat(workerId: string, { status }: { status?: unknown } = {}) {
    const { worker_id } = requireWorker(db, workerId);
    markAlive(db, worker_id, status === "draining" ? "draining" : "online");
    return readHeartbeat(db, worker_id);
  }
}
