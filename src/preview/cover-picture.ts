import { el } from "../shell/element.ts";

/** Covers are squares of this many pixels. */
export const autoCoverSize = 512;

/** A picture on a square of its own, whole and in the middle, as a JPEG data URL. */
export function drawCover(
  picture: CanvasImageSource,
  size: { width: number; height: number },
  { background, quality }: { background: string; quality: number },
): string {
  const canvas = el("canvas", { width: autoCoverSize, height: autoCoverSize });
  const context = canvas.getContext("2d")!;
  context.fillStyle = background;
  context.fillRect(0, 0, autoCoverSize, autoCoverSize);
  if (size.width > 0 && size.height > 0) {
    const scale = Math.min(autoCoverSize / size.width, autoCoverSize / size.height);
    const width = size.width * scale;
    const height = size.height * scale;
    context.drawImage(picture, (autoCoverSize - width) / 2, (autoCoverSize - height) / 2, width, height);
  }
  return canvas.toDataURL("image/jpeg", quality);
}
