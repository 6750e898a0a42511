// Leads connections to outside hosts to the port of this machine that PLIVORA_OUTSIDE_PORT names, as long as it does.
import { Socket } from "node:net";

const { connect } = Socket.prototype;
const isLocal = (/** @type {string} */ host) => /^(localhost$|127\.|::1$|::ffff:127\.)/.test(host);

/** TLS, HTTP and `fetch` all connect through this one, with their options or with a list that begins with them. */
Socket.prototype.connect = function (/** @type {any[]} */ ...args) {
  const port = process.env.PLIVORA_OUTSIDE_PORT;
  const [options, whenConnected] = Array.isArray(args[0]) ? args[0] : args;
  if (!port || !options?.host || isLocal(options.host)) return Reflect.apply(connect, this, args);
  return connect.call(this, { ...options, host: "127.0.0.1", port: Number(port) }, whenConnected);
};
