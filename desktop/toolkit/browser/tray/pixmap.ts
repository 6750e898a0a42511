/** Four bytes for each pixel: opacity, red, green, blue. */
export type Pixmap = [width: number, height: number, pixels: Buffer];

export async function toPixmap(file: string): Promise<Pixmap> {
  const { default: sharp } = await import("sharp");
  const { data, info } = await sharp(file).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  const pixels = Buffer.alloc(data.length);
  for (let at = 0; at < data.length; at += 4) pixels.writeUInt32BE(rotated(data.readUInt32BE(at)), at);
  return [info.width, info.height, pixels];
}

/** The opacity moves from the end to the front. */
const rotated = (pixel: number) => ((pixel >>> 8) | (pixel << 24)) >>> 0;
