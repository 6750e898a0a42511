import { el } from "../../shell/element.ts";

/** A picture on a square of so many pixels, whole and in the middle, as a JPEG data URL. */
export function drawInSquare(
  picture: HTMLImageElement | HTMLCanvasElement,
  pixels: number,
  { background, quality }: { background: string; quality: number },
): string {
  const canvas = el("canvas", { width: pixels, height: pixels });
  const context = canvas.getContext("2d")!;
  context.fillStyle = background;
  context.fillRect(0, 0, pixels, pixels);
  const { width, height } = sizeOf(picture);
  if (width > 0 && height > 0) {
    const scale = Math.min(pixels / width, pixels / height);
    const [left, top] = [(pixels - width * scale) / 2, (pixels - height * scale) / 2];
    context.drawImage(picture, left, top, width * scale, height * scale);
  }
  return canvas.toDataURL("image/jpeg", quality);
}

function sizeOf(picture: HTMLImageElement | HTMLCanvasElement): { width: number; height: number } {
  if (picture instanceof HTMLCanvasElement) return picture;
  return { width: picture.naturalWidth, height: picture.naturalHeight };
}
