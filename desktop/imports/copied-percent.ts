/** How much has been copied. Never 100: that is for the one who knows that nothing else is left to do. */
export function copiedPercent(bytes: number, totalBytes: number): number {
  return totalBytes === 0 ? 0 : Math.min(99, Math.round((bytes / totalBytes) * 100));
}
