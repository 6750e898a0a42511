import { mkdirSync } from "node:fs";
import { join } from "node:path";
import sharp, { type JpegOptions, type Sharp } from "sharp";
import { replaceFile } from "../../files/replace-file.ts";
import { encodePng } from "../../previews/png.ts";
import { type OffscreenPainter, offscreenPainter } from "../../previews/raster.ts";
import { halve } from "./halve.ts";
import { CAMERA_ANGLES, type CameraAngle, frameBox, turnTo } from "./product-views.ts";
import { parseStl, type RenderMesh } from "./render-mesh.ts";
import { studioLight } from "./studio-light.ts";
import { renderWireframeOne } from "./wireframe.ts";

/** What callers learn of a picture. */
export interface ProductImage {
  label: string;
  desc: string;
  /** Only when it was written there. */
  path?: string;
}

interface Picture {
  buffer: Uint8Array;
  extension: "jpg" | "png" | "svg";
}

const SIDE = 800;
/** Pictures are drawn twice as large and then halved, which smooths their edges. */
const DRAWN_SIDE = 2 * SIDE;
const WHITE = [255, 255, 255] as const;
const PICTURE_JPEG: JpegOptions = { quality: 85, mozjpeg: true };
const WIREFRAME_JPEG: JpegOptions = { quality: 80 };
/** What looks longer than this beside its width would be a mere line in the picture. */
const MAX_FLATNESS = 8;

/**
 * The pictures of a listing, from the bytes of a binary STL file: the whole model on white, seen from each side that
 * shows more than a line. Each is written to the folder, when there is one, before the next is drawn. What can't be drawn
 * gives no picture. Without a painter they are wireframes.
 */
export async function renderProductImages(
  stl: Uint8Array,
  outDir?: string,
  painter: OffscreenPainter | null = offscreenPainter,
): Promise<ProductImage[]> {
  const images: ProductImage[] = [];
  for await (const { angle, picture } of renderViews(stl, CAMERA_ANGLES, painter)) {
    const { label, desc } = angle;
    images.push({ label, desc, path: outDir && store(picture, label, outDir) });
  }
  return images;
}

/** One of those pictures, or the first of them when there is none of that label. */
export async function renderProductImage(stl: Uint8Array, label: string): Promise<Picture | null> {
  const wanted = CAMERA_ANGLES.filter((angle) => angle.label === label);
  for await (const { picture } of renderViews(stl, [...wanted, ...CAMERA_ANGLES], offscreenPainter)) return picture;
  return null;
}

async function* renderViews(stl: Uint8Array, angles: readonly CameraAngle[], painter: OffscreenPainter | null) {
  const mesh = parseStl(stl);
  if (!mesh) return;
  const renderView = painter ? createStudio(mesh, painter) : (angle: CameraAngle) => renderWireframe(mesh, angle);
  for (const angle of angles) {
    const picture = await renderView(angle);
    if (picture) yield { angle, picture };
  }
}

/** Answers what makes a picture of the mesh from an angle, or null. */
function createStudio({ size, ...mesh }: RenderMesh, painter: OffscreenPainter) {
  const canvas = attempt("gl创建失败", () => painter.createCanvas(DRAWN_SIDE, DRAWN_SIDE));
  return canvas ? renderOneNative : () => null;

  async function renderOneNative(angle: CameraAngle): Promise<Picture | null> {
    const turn = turnTo(angle);
    const { halfHeight, flatness } = frameBox(size, turn);
    if (flatness > MAX_FLATNESS) {
      console.log(`[ProductRender] 跳过 ${angle.label}: 比例 ${flatness.toFixed(1)}:1`);
      return null;
    }
    const scene = { mesh, turn, halfHeight, background: WHITE, shade: studioLight };
    const rgba = attempt("渲染失败", () => halve(canvas!.draw(scene), DRAWN_SIDE));
    if (!rgba) return null;
    const image = sharp(rgba, { raw: { width: SIDE, height: SIDE, channels: 4 } });
    return (await toJpeg(image, PICTURE_JPEG)) ?? { buffer: encodePng(rgba, SIDE, SIDE), extension: "png" };
  }
}

function attempt<Result>(failure: string, work: () => Result): Result | null {
  try {
    return work();
  } catch (error) {
    console.warn(`[ProductRender] ${failure}:`, (error as Error).message);
    return null;
  }
}

async function renderWireframe(mesh: RenderMesh, angle: CameraAngle): Promise<Picture> {
  const svg = Buffer.from(renderWireframeOne(mesh, angle, SIDE));
  return (await toJpeg(sharp(svg), WIREFRAME_JPEG)) ?? { buffer: svg, extension: "svg" };
}

/** Null when the image library can't: then the picture serves as it is. */
async function toJpeg(image: Sharp, options: JpegOptions): Promise<Picture | null> {
  try {
    return { buffer: await image.jpeg(options).toBuffer(), extension: "jpg" };
  } catch {
    return null;
  }
}

/** Answers where the picture lies; undefined when it can't be written. */
function store({ buffer, extension }: Picture, label: string, folder: string): string | undefined {
  const path = join(folder, `${label}.${extension}`);
  try {
    mkdirSync(folder, { recursive: true });
    replaceFile(path, buffer, { durable: false });
    return path;
  } catch (error) {
    console.warn(`[ProductRender] 写入失败 ${label}:`, (error as Error).message);
    return undefined;
  }
}
