import type { ServerEvent } from "./sse-bus.ts";

/**
 * For tests, which have no event stream: install this as `EventSource`, then open and drop the newest connection
 * and send through it what the server would.
 */
export class StandInEventSource {
  static readonly connections: StandInEventSource[] = [];
  onopen: (() => void) | null = null;
  onmessage: ((message: { data: string }) => void) | null = null;
  onerror: (() => void) | null = null;
  isClosed = false;
  readonly address: string;

  constructor(address: string) {
    this.address = address;
    StandInEventSource.connections.push(this);
  }

  close(): void {
    this.isClosed = true;
  }
}

export const eventStream = {
  open: () => newest().onopen?.(),
  drop: () => newest().onerror?.(),
  send: (event: Partial<ServerEvent>) => newest().onmessage?.({ data: JSON.stringify(event) }),
  sendRaw: (data: string) => newest().onmessage?.({ data }),
};

function newest(): StandInEventSource {
  const connection = StandInEventSource.connections.at(-1);
  if (!connection) throw new Error("Nobody has opened the event stream yet.");
  return connection;
}
