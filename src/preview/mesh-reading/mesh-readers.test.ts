import { expect, test } from "vitest";
import { readSurfaces } from "./mesh-readers.ts";
import { packMeshes } from "./pack-mesh.ts";

test("x", async () => {
  // @ts-expect-error
  const { MODEL_FILES } = await import("../../../testing/model-files.ts");
  for (const [f, make] of Object.entries(MODEL_FILES)) {
    const c = (make as any)();
    const b = typeof c === "string" ? new TextEncoder().encode(c) : Uint8Array.from(c);
    try {
      const { meshes } = packMeshes(await readSurfaces(f as any, b.buffer as any, "http://x/y"));
      console.log(
        f,
        meshes.map((m) => [m.name, m.min, m.max, m.volumeMm3, m.positions.length / 3]),
      );
    } catch (e) {
      console.log(f, e);
    }
  }
});
