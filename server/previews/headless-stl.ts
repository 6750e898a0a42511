import { readFile, stat } from "node:fs/promises";
import { openBinaryStl, readPositions, STL_HEADER_BYTES } from "../formats/stl-reader.ts";
import { moveToOrigin } from "./mesh-place.ts";
import { plasticUnderLamp } from "./plastic.ts";
import { encodePng } from "./png.ts";
import { findOffscreenPainter, type OffscreenPainter, type Turn, turnVector } from "./raster.ts";

const WIDTH = 400;
const HEIGHT = 300;
const BACKGROUND = [0xf3, 0xf4, 0xf6] as const;
/** What the mesh's largest extent has of the picture's height, unless its corners would then be cut off. */
const FILLED_SHARE = 0.8;
const FILLED_SHARE_AT_MOST = 0.95;
/** Ten million triangles. */
const MAX_FILE_BYTES = 500_000_084;

/** The viewer stands equally far to the right, in front and above, and looks at the middle of the mesh; z is up. */
const FROM_A_CORNER: Turn = [
  [1 / Math.sqrt(2), 1 / Math.sqrt(2), 0],
  [-1 / Math.sqrt(6), 1 / Math.sqrt(6), 2 / Math.sqrt(6)],
  [1 / Math.sqrt(3), -1 / Math.sqrt(3), 1 / Math.sqrt(3)],
];
const LAMP = [1, -1.5, 2] as const;

/** A PNG picture of a binary STL file. Null when none can be drawn: the page then makes one with its own viewer. */
export async function renderStlToPng(
  filePath: string,
  painter: OffscreenPainter | null = findOffscreenPainter(),
): Promise<Buffer | null> {
  const bytes = painter && (await readStl(filePath));
  if (!bytes) return null;
  try {
    return drawStl(bytes, painter);
  } catch (error) {
    console.warn("[Headless3D T1]", (error as Error).message);
    return null;
  }
}

async function readStl(filePath: string): Promise<Buffer | null> {
  try {
    const { size } = await stat(filePath);
    return size < STL_HEADER_BYTES || size > MAX_FILE_BYTES ? null : await readFile(filePath);
  } catch {
    return null; // the file may be gone by now
  }
}

function drawStl(bytes: Buffer, painter: OffscreenPainter): Buffer {
  const canvas = painter.createCanvas(WIDTH, HEIGHT);
  const stl = openBinaryStl(bytes);
  if (bytes.length < stl.expectedBytes) throw new Error("The STL file is shorter than its triangles.");
  const positions = readPositions(stl);
  const largestExtent = Math.max(0, ...moveToOrigin(positions)) || 1;
  // An empty picture would keep the page from making a better one.
  if (largestExtent === Number.POSITIVE_INFINITY) throw new Error("The STL file has a corner that lies nowhere.");
  const rgba = canvas.draw({
    mesh: { positions },
    turn: FROM_A_CORNER,
    halfHeight: Math.max(largestExtent / 2 / FILLED_SHARE, reachOf(positions) / FILLED_SHARE_AT_MOST),
    background: BACKGROUND,
    shade: plasticUnderLamp(turnVector(FROM_A_CORNER, LAMP)),
  });
  return encodePng(rgba, WIDTH, HEIGHT);
}

/** How far the mesh goes from the middle of the picture, as a height: the picture is wider than high. */
function reachOf(positions: Float32Array): number {
  let reach = 0;
  for (let at = 0; at < positions.length; at += 3) {
    const [x, y] = turnVector(FROM_A_CORNER, [positions[at]!, positions[at + 1]!, positions[at + 2]!]);
    const distance = Math.max((Math.abs(x) * HEIGHT) / WIDTH, Math.abs(y));
    if (distance > reach) reach = distance;
  }
  return reach;
}
