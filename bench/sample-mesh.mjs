// A mesh for whatever is measured with one.
/** A surface with so many points along each side: 700 give nearly a million triangles. */
export function wavySurface(side = 700) {
  const verts = [];
  const tris = [];
  for (let row = 0; row < side; row++) {
    for (let column = 0; column < side; column++) {
      verts.push(column / 7, row / 7, Math.sin(row / 30) * Math.cos(column / 30) * 5);
      const corner = row * side + column;
      if (row === side - 1 || column === side - 1) continue;
      tris.push(corner, corner + 1, corner + side, corner + 1, corner + side + 1, corner + side);
    }
  }
  return { verts: Float64Array.from(verts), tris: Float64Array.from(tris) };
}
