/** To make a picture of a larger one takes several times its size in memory. */
export const LARGE_MODEL_BYTES = 100 * 1024 * 1024;

/** How long the picture of a model may take: a slow computer needs minutes for a large one. */
export function longestRenderMs(sizeBytes: number, smallModelMs: number): number {
  return smallModelMs * Math.max(1, sizeBytes / LARGE_MODEL_BYTES);
}
