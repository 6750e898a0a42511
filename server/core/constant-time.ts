import { timingSafeEqual } from "node:crypto";

/** Whether two secrets are equal, without telling by the time it takes how much of them agrees. */
export function equalInConstantTime(a: string, b: string): boolean {
  const [bytesA, bytesB] = [Buffer.from(a), Buffer.from(b)];
  return bytesA.length === bytesB.length && timingSafeEqual(bytesA, bytesB);
}
