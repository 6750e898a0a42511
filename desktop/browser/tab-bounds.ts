import type { Rect, WindowLayout } from "../toolkit/platform.ts";

/** Where a box of the window's page lies in the window, as far as it is inside; null when nothing of it is. */
export function boundsInWindow(box: Rect, { zoom, width, height }: WindowLayout): Rect | null {
  const left = Math.max(0, Math.round(box.x * zoom));
  const top = Math.max(0, Math.round(box.y * zoom));
  const right = Math.min(width, Math.round((box.x + box.width) * zoom));
  const bottom = Math.min(height, Math.round((box.y + box.height) * zoom));
  return right > left && bottom > top ? { x: left, y: top, width: right - left, height: bottom - top } : null;
}

/** What the page sends as a box can be anything. */
export function isBox(value: unknown): value is Rect {
  if (!value || typeof value !== "object") return false;
  const { x, y, width, height } = value as Partial<Rect>;
  return [x, y, width, height].every(Number.isSafeInteger) && width! > 0 && height! > 0;
}
