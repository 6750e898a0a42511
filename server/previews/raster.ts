import { currentSession } from "../access/runtime-identity.ts";
import { cross, dot, subtract, toUnitLength, type Vector } from "./vectors.ts";

/** Draws models without a window. Renderers get it as an argument, since it may be missing or fail. */
export interface OffscreenPainter {
  /** Throws when there is no memory for a picture of this size. */
  createCanvas(width: number, height: number): Canvas;
}

interface Canvas {
  /** The picture as red, green, blue and alpha bytes, from its top row down. */
  draw(scene: Scene): Uint8ClampedArray;
}

/** A mesh seen without perspective, its origin in the middle of the picture. */
interface Scene {
  mesh: TriangleMesh;
  turn: Turn;
  /** Half of the picture's height, in the mesh's unit. */
  halfHeight: number;
  /** In bytes, as it will stand in the picture. */
  background: Colour;
  shade: Shade;
}

interface TriangleMesh {
  /** Nine numbers a triangle: x y z of every corner. */
  positions: Float32Array;
  /** Three numbers a triangle, since it is flat. Where they are zero or missing, the corners give the direction. */
  normals?: Float32Array;
}

/** The directions in the mesh that go to the right, up and towards the viewer in the picture, each of length 1. */
export type Turn = readonly [right: Vector, up: Vector, viewer: Vector];

export type Colour = readonly [red: number, green: number, blue: number];

/**
 * The colour of a triangle, its parts from 0 to 1, by its normal, which is of length 1 and turned into the picture.
 * Triangles are seen from behind too, and their normal then points away from the viewer.
 */
export type Shade = (normal: Vector) => Colour;

export const offscreenPainter: OffscreenPainter = { createCanvas };

/** For covers. Null in the desktop process: its window draws better pictures of the models that have none. */
export function findOffscreenPainter(): OffscreenPainter | null {
  return currentSession() ? null : offscreenPainter;
}

export function mapColour(part: (channel: 0 | 1 | 2) => number): Colour {
  return [part(0), part(1), part(2)];
}

export function turnVector(turn: Turn, vector: Vector): Vector {
  return [dot(turn[0], vector), dot(turn[1], vector), dot(turn[2], vector)];
}

const NOTHING = -1;

function createCanvas(width: number, height: number): Canvas {
  const seenTriangles = new Int32Array(width * height);
  const depths = new Float32Array(width * height);
  return { draw };

  // Colours come last, so that only what is seen in the end is shaded.
  function draw(scene: Scene): Uint8ClampedArray {
    seenTriangles.fill(NOTHING);
    depths.fill(Number.NEGATIVE_INFINITY);
    const pixelsPerUnit = height / 2 / scene.halfHeight;
    findSeenTriangles(scene, pixelsPerUnit);
    return colourPixels(scene);
  }

  function findSeenTriangles({ mesh: { positions }, turn }: Scene, pixelsPerUnit: number): void {
    for (let triangle = 0; triangle < positions.length / 9; triangle++) {
      coverPixels(triangle, toPixels(0), toPixels(3), toPixels(6));

      function toPixels(corner: number): Vector {
        const [x, y, depth] = turnVector(turn, pointAt(positions, triangle * 9 + corner));
        return [width / 2 + x * pixelsPerUnit, height / 2 - y * pixelsPerUnit, depth];
      }
    }
  }

  /** Takes over the pixels whose middle lies in the triangle, unless they show something nearer. */
  function coverPixels(triangle: number, [x0, y0, z0]: Vector, [x1, y1, z1]: Vector, [x2, y2, z2]: Vector): void {
    const area = (x1 - x0) * (y2 - y0) - (x2 - x0) * (y1 - y0);
    if (area === 0 || !Number.isFinite(area)) return;
    const left = Math.max(0, Math.ceil(Math.min(x0, x1, x2) - 0.5));
    const right = Math.min(width - 1, Math.floor(Math.max(x0, x1, x2) - 0.5));
    const top = Math.max(0, Math.ceil(Math.min(y0, y1, y2) - 0.5));
    const bottom = Math.min(height - 1, Math.floor(Math.max(y0, y1, y2) - 0.5));
    for (let row = top; row <= bottom; row++) {
      for (let column = left; column <= right; column++) {
        const x = column + 0.5;
        const y = row + 0.5;
        const share0 = ((x1 - x) * (y2 - y) - (x2 - x) * (y1 - y)) / area;
        const share1 = ((x2 - x) * (y0 - y) - (x0 - x) * (y2 - y)) / area;
        const share2 = 1 - share0 - share1;
        if (share0 < 0 || share1 < 0 || share2 < 0) continue;
        const depth = share0 * z0 + share1 * z1 + share2 * z2;
        const pixel = row * width + column;
        if (depth <= depths[pixel]!) continue;
        depths[pixel] = depth;
        seenTriangles[pixel] = triangle;
      }
    }
  }

  function colourPixels({ mesh, turn, background, shade }: Scene): Uint8ClampedArray {
    const pixels = new Uint32Array(width * height).fill(toPixel(background));
    let shaded = NOTHING;
    let colour = 0;
    for (let place = 0; place < pixels.length; place++) {
      const triangle = seenTriangles[place]!;
      if (triangle === NOTHING) continue;
      if (triangle !== shaded) {
        const [red, green, blue] = shade(turnVector(turn, normalOf(mesh, triangle)));
        colour = toPixel([red * 255, green * 255, blue * 255]);
        shaded = triangle;
      }
      pixels[place] = colour;
    }
    return new Uint8ClampedArray(pixels.buffer);
  }
}

const pixelBytes = Uint8ClampedArray.of(0, 0, 0, 255);
const pixelNumber = new Uint32Array(pixelBytes.buffer);

/** The four bytes of a pixel as one number. */
function toPixel(colour: Colour): number {
  pixelBytes.set(colour);
  return pixelNumber[0]!;
}

function normalOf({ positions, normals }: TriangleMesh, triangle: number): Vector {
  const given: Vector = normals ? pointAt(normals, triangle * 3) : [0, 0, 0];
  if (dot(given, given) > 0) return toUnitLength(given);
  const corner = pointAt(positions, triangle * 9);
  const one = subtract(pointAt(positions, triangle * 9 + 3), corner);
  const other = subtract(pointAt(positions, triangle * 9 + 6), corner);
  return toUnitLength(cross(one, other));
}

function pointAt(list: Float32Array, place: number): Vector {
  return [list[place]!, list[place + 1]!, list[place + 2]!];
}
