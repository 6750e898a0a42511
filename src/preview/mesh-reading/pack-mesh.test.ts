import { expect, test } from "vitest";
import { packMeshes } from "./pack-mesh.ts";

type Points = [x: number, y: number, z: number][];

/** The sides of a prism on a regular polygon, two triangles each, without its ends. */
function prism(sides: number): Float32Array {
  const corner = (side: number, z: number): Points[number] => {
    const angle = (side / sides) * 2 * Math.PI;
    return [Math.cos(angle), Math.sin(angle), z];
  };
  const faces = Array.from({ length: sides }, (_, side): Points => {
    const next = (side + 1) % sides;
    const [a, b, c, d] = [corner(side, 0), corner(next, 0), corner(next, 1), corner(side, 1)];
    return [a, b, c, a, c, d];
  });
  return Float32Array.from(faces.flat(2));
}

const pack = (positions: Float32Array) => packMeshes([{ name: "", positions }]).meshes[0]!;

test("a round body is shaded as round, and one with edges keeps them", () => {
  expect(pack(prism(24)).positions.length / 3).toBe(24 * 2); // one vertex for each point
  const square = pack(prism(4));
  expect(square.positions.length / 3).toBe(4 * 4); // the points of each side are its own
  const heights = Array.from(square.normals).filter((_, index) => index % 3 === 2);
  expect(Math.max(...heights.map(Math.abs))).toBeCloseTo(0);
});

test("normals that the file lacks in part, or has only zeros for, are worked out", () => {
  const positions = prism(4);
  const without = pack(positions).normals;
  const lacking = new Float32Array(positions.length).fill(1).fill(Number.NaN, 6);
  for (const normals of [lacking, new Float32Array(positions.length), new Float32Array(3).fill(1)]) {
    expect(packMeshes([{ name: "", positions, normals }]).meshes[0]!.normals).toEqual(without);
  }
});

test("a large mesh comes with coarser forms that fill the same space", () => {
  const side = 400;
  const grid = Float32Array.from({ length: side * side * 3 }, (_, i) =>
    i % 3 === 0 ? Math.floor(i / 3) % side : i % 3 === 1 ? Math.floor(i / 3 / side) : 0,
  );
  const cells = Array.from({ length: (side - 1) ** 2 }, (_, i) => i + Math.floor(i / (side - 1)));
  const indices = cells.flatMap((a) => [a, a + 1, a + side + 1, a, a + side + 1, a + side]);
  const [mesh] = packMeshes([{ name: "", positions: grid, indices }]).meshes;
  const counts = [mesh!, ...mesh!.coarser].map((level) => level.indices.length);
  expect(counts.length).toBe(3);
  expect(counts[0]).toBeGreaterThan(counts[1]! * 2);
  expect(counts[1]).toBeGreaterThan(counts[2]! * 2);
  for (const level of mesh!.coarser) {
    const largest = (numbers: Float32Array | Uint32Array) => numbers.toSorted().at(-1);
    expect(largest(level.positions)).toBeGreaterThan(side * 0.95);
    expect(largest(level.indices)).toBe(level.positions.length / 3 - 1);
  }
});
