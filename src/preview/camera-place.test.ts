import { expect, test } from "vitest";
import { cameraPlace } from "./camera-place.ts";

const view = { fov: 45, aspect: 1 };
const lengthOf = ({ x, y, z }: { x: number; y: number; z: number }) => Math.hypot(x, y, z);

test("a model fits whole into the picture, also into a narrow one", () => {
  const size = { x: 30, y: 40, z: 120 };
  const distance = lengthOf(cameraPlace(size, "z", view));
  expect(distance * Math.sin(Math.PI / 8)).toBeCloseTo(65 * 1.15);
  expect(lengthOf(cameraPlace(size, "z", { ...view, aspect: 0.5 }))).toBeGreaterThan(1.8 * distance);
  expect(lengthOf(cameraPlace({ x: 0, y: 0, z: 0 }, "z", view))).toBeGreaterThan(0);
});

const flat = [
  { size: { x: 100, y: 60, z: 2 }, up: "z", face: "z" },
  { size: { x: 100, y: 2, z: 60 }, up: "y", face: "y" },
  { size: { x: 1, y: 60, z: 60 }, up: "z", face: "x" },
] as const;
for (const { size, up, face } of flat) {
  test(`a flat model of ${Object.values(size).join(" × ")} mm shows its face`, () => {
    const place = cameraPlace(size, up, view);
    expect(place[face]).toBeGreaterThan(0.99 * lengthOf(place));
  });
}
