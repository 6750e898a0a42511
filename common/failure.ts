/** What the answer says beside its message. */
interface FailureMembers {
  /** By which callers tell this failure from others; null where an answer has the member in any case. */
  code?: string | null;
  detail?: unknown;
  [member: string]: unknown;
}

/**
 * A failure that the caller is to hear of. Whoever meets it throws it, and a route lets it pass: the server answers its
 * message as `error`, with the members beside it, and logs nothing. Any other error counts as a fault of the server's.
 *
 *     throw new Failure(404, "Asset not found.");
 *     throw new Failure(409, "This folder is already being imported.", { code: "FOLDER_IMPORT_RUNNING" });
 */
export class Failure extends Error {
  readonly statusCode: number;
  readonly members: FailureMembers;
  readonly code?: string | null;
  readonly detail?: unknown;

  constructor(statusCode: number, message: string, members: FailureMembers = {}) {
    super(message);
    this.statusCode = statusCode;
    this.members = members;
    this.code = members.code;
    this.detail = members.detail;
  }
}
