import type { Turn } from "../../previews/raster.ts";
import { dot, type Vector } from "../../previews/vectors.ts";

export interface CameraAngle {
  label: string;
  /** In degrees, like the elevation. */
  azimuth: number;
  elevation: number;
  desc: string;
}

/** The pictures of a listing, in its order. */
export const CAMERA_ANGLES: readonly CameraAngle[] = [
  { label: "main", azimuth: 35, elevation: 25, desc: "主图" },
  { label: "front", azimuth: 0, elevation: 0, desc: "正面" },
  { label: "right", azimuth: 90, elevation: 0, desc: "右侧" },
  { label: "left", azimuth: 270, elevation: 0, desc: "左侧" },
  { label: "top", azimuth: 0, elevation: 75, desc: "俯视" },
  { label: "back", azimuth: 180, elevation: 0, desc: "背面" },
  { label: "bottom", azimuth: 0, elevation: -30, desc: "仰视" },
  { label: "detail1", azimuth: 45, elevation: 45, desc: "细节1" },
  { label: "detail2", azimuth: 225, elevation: 45, desc: "细节2" },
];

/** What the longer side of the model has of the picture. */
const FILLED_SHARE = 0.85;

/**
 * Without an angle the viewer looks along -z, with y up; a positive elevation tilts the upper end of y away. So a model
 * that was made to stand on z lies on its side in most pictures, and sellers' layouts count on that.
 */
export function turnTo({ azimuth, elevation }: CameraAngle): Turn {
  const [sinA, cosA] = sineAndCosine(azimuth);
  const [sinE, cosE] = sineAndCosine(elevation);
  return [
    [cosA, 0, -sinA],
    [sinA * sinE, cosE, cosA * sinE],
    [sinA * cosE, -sinE, cosA * cosE],
  ];
}

/** How a box of that size looks: what its height in the picture must be, and how many times longer than wide it is. */
export function frameBox(size: Vector, [right, up]: Turn): { halfHeight: number; flatness: number } {
  const width = spanAlong(right, size);
  const height = spanAlong(up, size);
  return {
    halfHeight: Math.max(width, height, 1) / FILLED_SHARE / 2,
    flatness: Math.max(width, height) / Math.max(Math.min(width, height), 1),
  };
}

function spanAlong([x, y, z]: Vector, size: Vector): number {
  return dot([Math.abs(x), Math.abs(y), Math.abs(z)], size);
}

function sineAndCosine(degrees: number): [number, number] {
  const radians = (degrees * Math.PI) / 180;
  return [Math.sin(radians), Math.cos(radians)];
}
