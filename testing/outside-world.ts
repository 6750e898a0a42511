import { once } from "node:events";
import http, { type ServerResponse } from "node:http";
import https from "node:https";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import tls from "node:tls";
import express, { type Router } from "express";
import { afterUse } from "./after-use.ts";
import { createCertificateAuthority } from "./certificates.ts";
import { leadOutsideTo } from "./outside-environment.ts";
import { createRequestLog } from "./request-log.ts";

/**
 * Plays every host outside of this machine, for this process and for the programs and browsers that start from now on,
 * until the test ends (or the file's last one, when it is opened at the top of the file):
 *
 *     const outside = await openOutsideWorld();
 *     const shop = outside.host("shop.example");
 *     shop.get("/models/:id", (req, res) => void res.json({ id: req.params.id }));
 *     shop.get("/old", (_req, res) => res.redirect("https://shop.example/models/1"));
 *     shop.get("/silent", (_req, res) => void res.write("a part, and then nothing"));
 *
 * A host that nobody plays hangs up. Every outside address also serves as a proxy. `requests` holds all that was asked,
 * of whichever host; a browser sends some of its own accord.
 */
export async function openOutsideWorld() {
  const hosts = new Map<string, Router>();
  const { requests, layers } = createRequestLog();
  const authority = createCertificateAuthority();
  const site = express().use(layers);
  site.use((req, res, next) => {
    res.set("Connection", "close"); // a connection that is kept would lead the next test's requests here
    const host = hosts.get(req.hostname);
    if (host) host(req, res, next);
    else req.socket.destroy();
  });
  const plain = http.createServer(site).on("connect", openTunnel);
  const secure = https.createServer({ SNICallback: (host, answer) => answer(null, contextFor(host)) }, site);
  const sockets: Socket[] = [];
  const door = createServer(admit);
  await once(door.listen(0, "127.0.0.1"), "listening");
  const comeBack = leadOutsideTo((door.address() as AddressInfo).port, authority);
  afterUse(() => {
    comeBack();
    door.close();
    for (const socket of sockets) socket.destroy();
  });
  return { host, requests };

  /** What a host answers, as routes of Express; it is out of reach before this is called. */
  function host(name: string): Router {
    const played = hosts.get(name) ?? express.Router();
    hosts.set(name, played);
    return played;
  }

  /** Browsers can be led to one port only, so the first byte tells who serves it. */
  function admit(socket: Socket): void {
    sockets.push(socket);
    socket.on("error", () => {});
    socket.once("readable", () => {
      const first: Buffer | null = socket.read(1);
      if (!first) return;
      socket.unshift(first);
      (first[0] === TLS_HANDSHAKE ? secure : plain).emit("connection", socket);
    });
  }

  function openTunnel({ method, url, headers }: http.IncomingMessage, socket: Socket): void {
    requests.push({ method: method!, url: url!, headers, body: undefined });
    socket.write("HTTP/1.1 200 OK\r\n\r\n");
    admit(socket);
  }

  function contextFor(host: string) {
    return tls.createSecureContext({ key: authority.key, cert: authority.certifyHost(host) });
  }
}

const TLS_HANDSHAKE = 22;

/** Answers the beginning of a body and breaks off. */
export function breakOff(res: ServerResponse, beginning: string | Uint8Array): void {
  res.write(beginning, () => res.destroy());
}

/** Answers a body that ends only when its reader has had enough. */
export function sendEndlessly(res: ServerResponse): void {
  const piece = Buffer.alloc(65_536);
  const pieces = function* () {
    for (;;) yield piece;
  };
  pipeline(Readable.from(pieces()), res).catch(() => {});
}
