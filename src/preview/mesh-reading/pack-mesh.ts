import { meshVolume } from "../material-estimate.ts";
import { addCoarserLevels } from "./coarser-levels.ts";
import { shadeSurface } from "./crisp-normals.ts";
import type { MeshFile, PackedMesh, Point, ReadingTimes, Surface } from "./packed-mesh.ts";

/** Makes the surfaces ready to be shown, and takes their measures. */
export function packMeshes(surfaces: Iterable<Surface>): MeshFile {
  const times: ReadingTimes = { decodeMs: 0, normalsMs: 0, boundsMs: 0, volumeMs: 0 };
  const meshes: PackedMesh[] = [];
  let last = performance.now();
  const took = (step: keyof ReadingTimes) => {
    const now = performance.now();
    times[step] += now - last;
    last = now;
  };
  for (const surface of surfaces) {
    took("decodeMs");
    const shaded = shadeSurface(surface);
    took("normalsMs");
    const bounds = measureBounds(shaded.positions);
    took("boundsMs");
    const volumeMm3 = meshVolume(shaded.positions, shaded.indices);
    took("volumeMs");
    meshes.push({ name: surface.name, ...shaded, ...bounds, volumeMm3, coarser: [] });
  }
  addCoarserLevels(meshes);
  return { meshes, times };
}

function measureBounds(positions: Float32Array): { min: Point; max: Point } {
  const min: Point = [Infinity, Infinity, Infinity];
  const max: Point = [-Infinity, -Infinity, -Infinity];
  for (let i = 0; i < positions.length; i += 3) {
    for (let axis = 0; axis < 3; axis++) {
      const value = positions[i + axis]!;
      if (value < min[axis]!) min[axis] = value;
      if (value > max[axis]!) max[axis] = value;
    }
  }
  return { min, max };
}
