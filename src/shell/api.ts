/** An answer of the server outside 2xx. */
export class ApiError extends Error {
  readonly status: number;
  /** The answer, when it was JSON. */
  readonly body: unknown;
  readonly code: string | undefined;
  readonly detail: unknown;
  /** The server's own words, or the status when it said nothing. */
  readonly apiMessage: string;

  constructor(path: string, status: number, body: unknown) {
    const fields = (body ?? {}) as { error?: string; message?: string; code?: string; detail?: unknown };
    const apiMessage = String(fields.error || fields.message || status);
    super(`API error ${apiMessage}: ${path}`);
    this.name = "ApiError";
    this.status = status;
    this.body = body ?? undefined;
    this.code = fields.code;
    this.detail = fields.detail;
    this.apiMessage = apiMessage;
  }
}

/**
 * Asks the server and gives its JSON answer, or nothing when it answers with something else.
 * The caller names the type that the route is known to answer.
 */
async function apiFetch<Answer = unknown>(path: string, options?: RequestInit): Promise<Answer> {
  const response = await fetch(path, options);
  if (!response.ok) throw new ApiError(path, response.status, await response.json().catch(() => undefined));
  const isJson = response.headers.get("Content-Type")?.includes("application/json");
  return (isJson ? await response.json() : undefined) as Answer;
}

export const apiClient = {
  get: <Answer = unknown>(path: string, options?: RequestInit) => apiFetch<Answer>(path, options),
  post: <Answer = unknown>(path: string, body?: unknown, { signal }: { signal?: AbortSignal } = {}) =>
    apiFetch<Answer>(path, { ...jsonRequest("POST", body), signal }),
  /** Sends a file as it is, however large: the browser reads it on the way. */
  postFile: <Answer = unknown>(path: string, file: Blob) =>
    apiFetch<Answer>(path, { method: "POST", headers: { "Content-Type": "application/octet-stream" }, body: file }),
  patch: <Answer = unknown>(path: string, body: unknown, { keepalive }: { keepalive?: boolean } = {}) =>
    apiFetch<Answer>(path, { ...jsonRequest("PATCH", body), keepalive }),
  put: <Answer = unknown>(path: string, body: unknown) => apiFetch<Answer>(path, jsonRequest("PUT", body)),
  delete: <Answer = unknown>(path: string, body?: unknown) =>
    apiFetch<Answer>(path, body === undefined ? { method: "DELETE" } : jsonRequest("DELETE", body)),
};

export type ApiClient = typeof apiClient;

function jsonRequest(method: string, body: unknown): RequestInit {
  return { method, headers: { "Content-Type": "application/json" }, body: JSON.stringify(body) };
}
