import type { BufferGeometry, Object3D } from "three";
import type { LeveledMesh } from "../mesh-object.ts";

/** So long may a picture take while the view turns, and so long once it rests. */
const TURNING_MS = 45;
const RESTING_MS = 400;
const REST_AFTER_MS = 200;
/** Before anything was measured, the device counts as one without a graphics card. */
const SLOW_TRIANGLES_PER_MS = 500;
/** The card's answer is only looked for once a frame. */
const LATENCY_MS = 17;

/**
 * Chooses how many triangles of a large model are drawn: as many as the device manages in time. With a graphics card
 * these are nearly always all; without one, a model turns in a rough form and gets its details back when it rests.
 */
export function createDetailLevels(gl: WebGL2RenderingContext) {
  let trianglesPerMs = SLOW_TRIANGLES_PER_MS;
  let turnedAt = 0;
  let drawing: { fence: WebGLSync; start: number; triangles: number } | null = null;
  return { choose, followDrawing };

  /** Answers whether the object looks different now. */
  function choose(object: Object3D, isTurning: boolean): boolean {
    finishMeasuring();
    const now = performance.now();
    if (isTurning) turnedAt = now;
    const budget = trianglesPerMs * (now - turnedAt > REST_AFTER_MS ? RESTING_MS : TURNING_MS);
    const meshes = leveledMeshes(object);
    const last = (meshes[0]?.userData.levels.length ?? 1) - 1;
    let level = 0;
    while (level < last && countTriangles(meshes, level) > budget) level++;
    const changing = meshes.filter(({ geometry, userData }) => geometry !== userData.levels[level]);
    for (const mesh of changing) mesh.geometry = mesh.userData.levels[level]!;
    return changing.length > 0;
  }

  /** To be called right after the object was drawn. */
  function followDrawing(object: Object3D): void {
    const triangles = leveledMeshes(object).reduce((sum, { geometry }) => sum + trianglesOf(geometry), 0);
    const fence = triangles > 0 && !drawing && gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
    if (fence) drawing = { fence, start: performance.now(), triangles };
  }

  function finishMeasuring(): void {
    if (!drawing || gl.getSyncParameter(drawing.fence, gl.SYNC_STATUS) !== gl.SIGNALED) return;
    trianglesPerMs = drawing.triangles / Math.max(2, performance.now() - drawing.start - LATENCY_MS);
    gl.deleteSync(drawing.fence);
    drawing = null;
  }
}

function leveledMeshes(object: Object3D): LeveledMesh[] {
  return object.children.filter((child): child is LeveledMesh => child.visible && "levels" in child.userData);
}

function countTriangles(meshes: readonly LeveledMesh[], level: number): number {
  return meshes.reduce((sum, { userData }) => sum + trianglesOf(userData.levels[level]!), 0);
}

function trianglesOf({ index }: BufferGeometry): number {
  return (index?.count ?? 0) / 3;
}
