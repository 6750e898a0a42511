import { expect, test } from "vitest";
import { readPly } from "./ply-file.ts";

const header = (format: string, vertexProperties: string) =>
  `ply\r
format ${format} 1.0\r
comment a square with a cut corner\r
element vertex 5\r
${vertexProperties}element face 1\r
property list uchar int vertex_indices\r
property uchar red\r
end_header\r
`;
const POINTS = [
  [0, 0, 1],
  [4, 0, 1],
  [4, 2, 1],
  [2, 4, 1],
  [0, 4, 1],
];

const text = [
  header("ascii", "property float x\nproperty float y\nproperty float z\n").trim(),
  ...POINTS.map((point) => point.join(" ")),
  "5 0 1 2 3 4 255\n",
].join("\n");

/** With the axes in another order, and something else between them. */
function binary(isLittleEndian: boolean): Uint8Array<ArrayBuffer> {
  const properties = "property double z\nproperty short mark\nproperty float x\nproperty float y\n";
  const start = new TextEncoder().encode(
    header(isLittleEndian ? "binary_little_endian" : "binary_big_endian", properties),
  );
  const body = new DataView(new ArrayBuffer(5 * 18 + 1 + 5 * 4 + 1));
  for (const [index, [x, y, z]] of POINTS.entries()) {
    body.setFloat64(index * 18, z!, isLittleEndian);
    body.setFloat32(index * 18 + 10, x!, isLittleEndian);
    body.setFloat32(index * 18 + 14, y!, isLittleEndian);
  }
  body.setUint8(90, 5);
  for (let corner = 0; corner < 5; corner++) body.setInt32(91 + corner * 4, corner, isLittleEndian);
  return new Uint8Array([...start, ...new Uint8Array(body.buffer)]);
}

const files = { text: new TextEncoder().encode(text), "little-endian": binary(true), "big-endian": binary(false) };
for (const [name, bytes] of Object.entries(files)) {
  test(`a face with five corners is whole in a ${name} PLY file`, () => {
    const { positions, indices } = readPly(bytes.buffer);
    expect([...positions]).toEqual(POINTS.flat());
    expect(indices).toEqual([0, 1, 2, 0, 2, 3, 0, 3, 4]);
    expect(() => readPly(bytes.buffer.slice(0, -4))).toThrow();
  });
}

test("rows that a PLY file only announces take neither time nor memory", () => {
  const read = (element: string) =>
    readPly(new TextEncoder().encode(`ply\nformat ascii 1.0\nelement ${element}\nend_header\n1 2 3\n`).buffer);
  expect(read(`mark ${1e15}`).indices).toEqual([]);
  expect(() => read("vertex 400000000\nproperty float x")).toThrow("ends too early");
});
