import type { MakerWorldError } from "../makerworld.ts";

/** The cloud refuses downloads until somebody has looked after it on its website, or for a while. */
export function isChallenge({ upstreamStatus }: Partial<MakerWorldError>): boolean {
  return upstreamStatus === 418;
}

export function needsSignIn({ code }: Partial<MakerWorldError>): boolean {
  return code === "MAKERWORLD_AUTH_REQUIRED";
}
