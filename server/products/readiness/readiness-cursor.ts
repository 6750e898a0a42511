import { createHmac, randomBytes } from "node:crypto";
import type { ReadinessLevel } from "../../../common/product/readiness.ts";
import { equalInConstantTime } from "../../core/constant-time.ts";

/** Where the issues of one level go on, in the state of a product that the snapshot names. */
interface ReadinessPlace {
  snapshot: string;
  level: ReadinessLevel;
  offset: number;
}

/** Turns places into signed texts and back. What one process has signed is worth nothing to the next. */
export function createReadinessCursors() {
  const key = randomBytes(32);
  return { encode, decode };

  function encode(place: ReadinessPlace): string {
    const payload = Buffer.from(JSON.stringify(place)).toString("base64url");
    return `${payload}.${sign(payload)}`;
  }

  /** Null for a text that wasn't made here. */
  function decode(cursor: string): ReadinessPlace | null {
    const [payload = "", signature = "", ...rest] = cursor.split(".");
    const isOurs = payload !== "" && rest.length === 0 && equalInConstantTime(signature, sign(payload));
    return isOurs ? JSON.parse(Buffer.from(payload, "base64url").toString()) : null;
  }

  function sign(payload: string): string {
    return createHmac("sha256", key).update(payload).digest("base64url");
  }
}
