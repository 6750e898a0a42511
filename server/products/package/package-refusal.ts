import { Failure } from "../../../common/failure.ts";

/** Why a package isn't taken. */
export function refusePackage(code: string, message: string, detail: Record<string, unknown> = {}): Failure {
  return new Failure(400, message, { code, detail });
}

/** Content that isn't what was packed. */
export function checksumMismatch(detail: { entryName: string; expected?: string; actual?: string }): Failure {
  return refusePackage("CHECKSUM_MISMATCH", `Checksum mismatch: ${detail.entryName}`, detail);
}

/** The answer to whatever keeps a package from being imported: none of it is a fault of the server's. */
export function packageFailure(error: unknown, fallbackCode: string): Failure {
  const { message, code = fallbackCode, detail = null } = error as NodeJS.ErrnoException & { detail?: unknown };
  return new Failure(400, message, { code, detail });
}
