import { connect } from "node:net";

const PROBE_TIMEOUT_MS = 800;

/** The connection was refused, or this computer has no such address: many have IPv6 switched off. */
const PROOFS_OF_FREEDOM: readonly (string | undefined)[] = ["ECONNREFUSED", "EADDRNOTAVAIL", "EAFNOSUPPORT"];

const portOccupied = () => new Error("DESKTOP_PORT_OCCUPIED");
const portUnknown = () => new Error("DESKTOP_PORT_UNKNOWN");

/** Fails unless nobody listens on the port. What can't be told counts as taken: a listener is never used again. */
export async function assertPortFree(port: number): Promise<void> {
  for (const host of ["127.0.0.1", "::1"]) {
    if (await isPortOccupied(host, port)) throw portOccupied();
  }
}

function isPortOccupied(host: string, port: number): Promise<boolean> {
  return new Promise<boolean>((resolve, reject) => {
    const socket = connect({ host, port, timeout: PROBE_TIMEOUT_MS });
    socket.on("connect", () => settle(() => resolve(true)));
    socket.on("timeout", () => settle(() => reject(portUnknown())));
    socket.on("error", ({ code }: NodeJS.ErrnoException) =>
      settle(() => (PROOFS_OF_FREEDOM.includes(code) ? resolve(false) : reject(portUnknown()))),
    );

    function settle(answer: () => void): void {
      socket.destroy();
      answer();
    }
  });
}
