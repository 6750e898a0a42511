/*
 * Keeps the workers and what they offer in three tables: worker_registry for the worker,
 * worker_capabilities for its current offers, and capability_registry for the description of each
 * offer by provider. A registration is checked as a whole, then written in one transaction, then
 * read back as the record that callers get. requireWorker is the common way from an id to a row,
 * here and for the leases. Schemas and resources are stored as JSON text and parsed again on
 * reading.
 */
import type { Database } from "better-sqlite3";
import type { UnknownRecord } from "../../common/exact-record.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { tryParse } from "../db/asset-record.ts";
import { noCapabilities, readIdentifier, readInteger, readLabel, readObject, workerNotFound } from "./worker-input.ts";

/** A worker as callers see it. */
export interface WorkerRecord {
  workerId: string;
  name: string;
  /** A worker that is "draining" gets no new tasks. */
  status: "online" | "draining";
  resources: UnknownRecord;
  maxConcurrency: number;
  registeredAt: string;
  lastHeartbeat: string;
  capabilities: { capability: string; version: string; concurrency: number }[];
}

/** What one worker says of one capability that it offers. */
export interface CapabilityRecord {
  capability: string;
  version: string;
  /**
   * The id of the worker that offers it, as writeCapability stores it.
   */
  providerId: string;
  inputSchema: UnknownRecord;
  outputSchema: UnknownRecord;
  resources: UnknownRecord;
  enabled: boolean;
  updatedAt: string;
}

/** What a worker registers with; nothing of it has been checked. */
export interface Registration {
  workerId?: unknown;
  name?: unknown;
  maxConcurrency?: unknown;
  resources?: unknown;
  capabilities?: unknown;
}

export interface Heartbeat {
  worker: WorkerRecord;
  activeTasks: { taskId: string; expiresAt: string; cancelRequested: boolean }[];
}

interface WorkerRow {
  worker_id: string;
  name: string;
  status: WorkerRecord["status"];
  resources: string | null;
  max_concurrency: number;
  registered_at: string;
  last_heartbeat: string;
}

interface CapabilityRow {
  capability: string;
  version: string;
  provider_id: string;
  input_schema: string | null;
  output_schema: string | null;
  resources: string | null;
  enabled: number;
  updated_at: string;
}

/** How many tasks a worker may be at, in all or of one capability. */
const CONCURRENCY = { min: 1, max: 64, usual: 1 };

/** What workers offer: of one capability, or of all. Also names those that no longer offer it. */
export function listCapabilities(db: Database, capability?: string | null): CapabilityRecord[] {
  // A missing or empty filter becomes NULL, which lets every enabled row through. Two workers with
  // the same capability give two records, one for each provider.
  return db
    .prepare<[{ capability: string | null }], CapabilityRow>(`
      SELECT * FROM capability_registry
      WHERE enabled = 1 AND (@capability IS NULL OR capability = @capability)
      ORDER BY capability, provider_id
    `)
    .all({ capability: capability || null })
    .map((row) => ({
      capability: row.capability,
      version: row.version,
      providerId: row.provider_id,
      inputSchema: tryParse(row.input_schema, {}),
      outputSchema: tryParse(row.output_schema, {}),
      resources: tryParse(row.resources, {}),
      enabled: Boolean(row.enabled),
      updatedAt: row.updated_at,
    }));
}

/**
 * Takes a worker in, or takes anew what a known one says of itself. Whoever calls this in the middle of a transaction
 * announces the worker only after its end.
 */
export function storeWorker(
  { db, emitEvent }: { db: Database; emitEvent: EmitEvent },
  registration: Registration,
): { worker: WorkerRecord; announce: () => void } {
  // Everything is checked before the first write, so a registration with one bad capability
  // changes nothing of what is stored.
  const worker = readRegistration(registration);
  const { workerId, capabilities } = worker;
  const now = new Date().toISOString();
  const store = db.transaction(() => {
    writeWorker(db, worker, now);
    // The new list replaces the old one: a worker that had a and b and now registers b alone is no
    // longer given work for a. Its row for a in capability_registry is not touched.
    db.prepare("DELETE FROM worker_capabilities WHERE worker_id = ?").run(workerId);
    for (const offer of capabilities) writeCapability(db, workerId, offer, now);
  });
  // When a transaction is already open, as in enrollWorker, better-sqlite3 makes this one a
  // savepoint, and the outer one can still undo it.
  store.immediate();
  const announce = () =>
    emitEvent("worker.registered", "worker", workerId, { capabilities: capabilities.map((offer) => offer.capability) });
  // Read back rather than built from the input, since a known worker keeps the registered_at of
  // its first registration.
  return { worker: toWorkerRecord(db, requireWorker(db, workerId)), announce };
}

/** Tells a worker what it holds. */
export function readHeartbeat(db: Database, workerId: string): Heartbeat {
  const worker = toWorkerRecord(db, requireWorker(db, workerId));
  // The join brings in cancelRequested, which stands on the job and not on the lease. Leases that
  // have run out but are not yet taken back are listed too, so a worker has to look at expiresAt.
  const leases = db.prepare<[string], { taskId: number; expiresAt: string; cancelRequested: number }>(`
    SELECT task_id AS taskId, expires_at AS expiresAt, cancelRequested
    FROM task_leases JOIN job_queue ON job_queue.id = task_id
    WHERE worker_id = ?
    ORDER BY task_id
  `);
  const activeTasks = leases.all(worker.workerId).map(({ taskId, expiresAt, cancelRequested }) => ({
    taskId: String(taskId),
    expiresAt,
    cancelRequested: Boolean(cancelRequested),
  }));
  return { worker, activeTasks };
}

/** Notes that a worker has called. This extends no lease. */
export function markAlive(db: Database, workerId: string, status: WorkerRecord["status"]): void {
  // Sets the status to whatever the caller passes, also over a different one. An id that is not
  // registered changes no row and raises no error, so callers look the worker up first if that
  // matters.
  db.prepare(`
    UPDATE worker_registry SET status = @status, updated_at = @now, last_heartbeat = @now
    WHERE worker_id = @workerId
  `).run({ status, now: new Date().toISOString(), workerId });
}

/**
 * Refuses a malformed id with 400 and an unknown one with 404. As the id is trimmed before the
 * lookup, callers should go on with worker_id from the row and not with their own text.
 */
export function requireWorker(db: Database, workerId: unknown): WorkerRow {
  const id = readIdentifier(workerId, "workerId");
  const worker = db.prepare<[string], WorkerRow>("SELECT * FROM worker_registry WHERE worker_id = ?").get(id);
  if (!worker) throw workerNotFound();
  return worker;
}

/**
 * Gives values that are ready to be stored: a worker without a name is called by its id, and
 * resources are JSON text already, {} when there are none.
 */
function readRegistration({ workerId: id, name, maxConcurrency, resources, capabilities }: Registration) {
  const workerId = readIdentifier(id, "workerId");
  return {
    workerId,
    name: readLabel(name, { maxLength: 160, usual: workerId }),
    maxConcurrency: readInteger(maxConcurrency, "maxConcurrency", CONCURRENCY),
    resources: JSON.stringify(readObject(resources ?? {})),
    capabilities: readOffers(capabilities),
  };
}

function readOffers(capabilities: unknown) {
  if (!Array.isArray(capabilities) || capabilities.length === 0) throw noCapabilities();
  // One bad item refuses the whole list. A capability named twice passes here and fails only when
  // it is stored, which undoes the whole registration.
  return capabilities.map((item) => {
    const { capability, version, concurrency, inputSchema, outputSchema, resources } = readObject(item);
    return {
      capability: readIdentifier(capability, "capability"),
      version: readLabel(version, { maxLength: 40, usual: "1" }),
      concurrency: readInteger(concurrency, "concurrency", CONCURRENCY),
      inputSchema: JSON.stringify(readObject(inputSchema ?? {})),
      outputSchema: JSON.stringify(readObject(outputSchema ?? {})),
      resources: JSON.stringify(readObject(resources ?? {})),
    };
  });
}

function writeWorker(db: Database, worker: ReturnType<typeof readRegistration>, now: string): void {
  const { workerId, name, resources, maxConcurrency } = worker;
  // For a known worker registered_at is left out of the update and so keeps its first value. The
  // status goes back to online, so registering anew also ends a draining.
  db.prepare(`
    INSERT INTO worker_registry (
      worker_id, name, status, resources, max_concurrency, registered_at, updated_at, last_heartbeat
    ) VALUES (@workerId, @name, 'online', @resources, @maxConcurrency, @now, @now, @now)
    ON CONFLICT (worker_id) DO UPDATE SET
      name = @name, status = 'online', resources = @resources, max_concurrency = @maxConcurrency,
      updated_at = @now, last_heartbeat = @now
  `).run({ workerId, name, resources, maxConcurrency, now });
}

function writeCapability(
  db: Database,
  workerId: string,
  offer: ReturnType<typeof readOffers>[number],
  now: string,
): void {
  // A plain insert, which relies on storeWorker having deleted the worker's earlier offers just
  // before.
  db.prepare(`
    INSERT INTO worker_capabilities (worker_id, capability, version, concurrency) VALUES (?, ?, ?, ?)
  `).run(workerId, offer.capability, offer.version, offer.concurrency);
  // These rows outlive a registration, hence the update on conflict: the same worker offering the
  // same capability again renews the description and enables it, while created_at stays. Another
  // worker's row for that capability is not affected.
  db.prepare(`
    INSERT INTO capability_registry (
      capability, version, provider_id, input_schema, output_schema, resources, enabled, created_at, updated_at
    ) VALUES (@capability, @version, @workerId, @inputSchema, @outputSchema, @resources, 1, @now, @now)
    ON CONFLICT (capability, provider_id) DO UPDATE SET
      version = @version, input_schema = @inputSchema, output_schema = @outputSchema, resources = @resources,
      enabled = 1, updated_at = @now
  `).run({ ...offer, workerId, now });
}

function toWorkerRecord(db: Database, row: WorkerRow): WorkerRecord {
  // Runs a query of its own for the capabilities, so they are those stored at this moment, also
  // within an open transaction.
  return {
    workerId: row.worker_id,
    name: row.name,
    status: row.status,
    resources: tryParse(row.resources, {}),
    maxConcurrency: row.max_concurrency,
    registeredAt: row.registered_at,
    lastHeartbeat: row.last_heartbeat,
    capabilities: db
      .prepare<[string], WorkerRecord["capabilities"][number]>(`
        SELECT capability, version, concurrency FROM worker_capabilities
        WHERE worker_id = ?
        ORDER BY capability
      `)
      .all(row.worker_id),
  };
}
