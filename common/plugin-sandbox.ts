/** Where the server answers the script of the worker in which a sandboxed plug-in runs. */
export const PLUGIN_SANDBOX_PATH = "/plugin-sandbox-worker.js";

/** What such a worker may load: code of our own origin, and nothing else from anywhere. */
export const PLUGIN_SANDBOX_POLICY = "default-src 'none'; script-src 'self'";
