import { isPlainRecord } from "../../../common/exact-record.ts";

/** One message of the server's event stream. */
export interface ServerEvent {
  /** Such as "model.updated" or "import.progress". */
  type: string;
  payload: Record<string, unknown>;
  /** ISO time. */
  ts: string;
  [member: string]: unknown;
}
type StreamStatus = "connected" | "disconnected";

const RECONNECT_DELAY_MS = 5000;

const eventHandlers = new Set<(event: ServerEvent) => void>();
const statusHandlers = new Set<(status: StreamStatus) => void>();
let source: EventSource | null = null;
let reconnectTimer: ReturnType<typeof setTimeout> | undefined;

/** Follows the server's events; gives the way to stop that. The stream opens with the first subscription. */
export function subscribeEvents(handler: (event: ServerEvent) => void): () => void {
  return subscribe(eventHandlers, handler);
}

export function subscribeEventStatus(handler: (status: StreamStatus) => void): () => void {
  return subscribe(statusHandlers, handler);
}

function connectEventStream(): void {
  if (source) return;
  const stream = new EventSource("/api/events/stream");
  source = stream;
  stream.onopen = () => tellAll(statusHandlers, "connected");
  stream.onmessage = ({ data }) => {
    const event = readEvent(data);
    if (event) tellAll(eventHandlers, event);
  };
  stream.onerror = () => {
    tellAll(statusHandlers, "disconnected");
    stream.close();
    source = null;
    clearTimeout(reconnectTimer);
    reconnectTimer = setTimeout(connectEventStream, RECONNECT_DELAY_MS);
  };
}

function subscribe<Value>(handlers: Set<(value: Value) => void>, handler: (value: Value) => void): () => void {
  connectEventStream();
  handlers.add(handler);
  return () => void handlers.delete(handler);
}

/** One failing handler must not keep the news from the others. */
function tellAll<Value>(handlers: ReadonlySet<(value: Value) => void>, value: Value): void {
  for (const handler of handlers) {
    try {
      handler(value);
    } catch {
      // see above
    }
  }
}

function readEvent(data: unknown): ServerEvent | null {
  if (typeof data !== "string" || data === "" || data.startsWith(":")) return null;
  try {
    const value: unknown = JSON.parse(data);
    if (!isPlainRecord(value) || typeof value.type !== "string") return null;
    return { ...value, payload: isPlainRecord(value.payload) ? value.payload : {} } as ServerEvent;
  } catch {
    return null;
  }
}
