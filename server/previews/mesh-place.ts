/**
 * Moves the middle of a mesh to the origin and answers how far it goes along each axis. Every three numbers are a point.
 */
export function moveToOrigin(positions: Float32Array): [x: number, y: number, z: number] {
  return [moveAxis(positions, 0), moveAxis(positions, 1), moveAxis(positions, 2)];
}

function moveAxis(positions: Float32Array, axis: number): number {
  let min = Number.POSITIVE_INFINITY;
  let max = Number.NEGATIVE_INFINITY;
  for (let at = axis; at < positions.length; at += 3) {
    const value = positions[at]!;
    if (value < min) min = value;
    if (value > max) max = value;
  }
  for (let at = axis; at < positions.length; at += 3) positions[at]! -= (min + max) / 2;
  return max - min;
}
