import type { Size } from "./mesh-measures.ts";
import type { UpAxis } from "./up-axis.ts";

/** A little room stays around the model. */
const MARGIN = 1.15;
/** A model that is thinner than this share of its largest side shows its face. */
const FLAT_SHARE = 0.05;

const FROM_ABOVE: Size = { x: 1.1, y: 0.8, z: 1.1 };
const FACES: Record<keyof Size, Size> = {
  x: { x: 1, y: 0.08, z: 0.08 },
  y: { x: 0.08, y: 1, z: 0.08 },
  z: { x: 0.08, y: 0.08, z: 1 },
};
/** Seen along the upright axis, a face would be turned by the least step aside. */
const FACES_FROM_ABOVE: Record<UpAxis, Size> = { y: { x: 0, y: 1, z: 0.08 }, z: { x: 0, y: -0.08, z: 1 } };

/** From where a camera that looks at the middle sees a box of this size, whole and as large as possible. */
export function cameraPlace(size: Size, up: UpAxis, { fov, aspect }: { fov: number; aspect: number }): Size {
  const longest = Math.max(size.x, size.y, size.z);
  const radius = longest > 0 ? Math.hypot(size.x, size.y, size.z) / 2 : 0.5;
  const halfAngle = Math.atan(Math.tan((fov / 2) * (Math.PI / 180)) * Math.min(aspect || 1, 1));
  const direction = directionTo(size, longest, up);
  const scale = ((radius / Math.sin(halfAngle)) * MARGIN) / Math.hypot(direction.x, direction.y, direction.z);
  return { x: direction.x * scale, y: direction.y * scale, z: direction.z * scale };
}

function directionTo(size: Size, longest: number, up: UpAxis): Size {
  const thinnest = (["x", "y", "z"] as const).reduce((thin, axis) => (size[axis] < size[thin] ? axis : thin));
  if (longest === 0 || size[thinnest] >= FLAT_SHARE * longest) return FROM_ABOVE;
  return thinnest === up ? FACES_FROM_ABOVE[up] : FACES[thinnest];
}
