import { Failure } from "../../../common/failure.ts";

/** Why a package isn't taken. */
export function refusePackage(code: string, message: string, detail: Record<string, unknown> = {}): Failure {
  return new Failure(400, message, { code, detail });
}

/** Content that isn't what was packed. */
export function checksumMismatch(detail: { entryName: string; expected?: string; actual?: string }): Failure {
  return refusePackage("CHECKSUM_MISMATCH", `Checksum mismatch: ${detail.entryName}`, detail);
}
