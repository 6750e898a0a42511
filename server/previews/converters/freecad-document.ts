import { openArchive } from "../../files/archive-reader.ts";
import { type Tessellation, tessellateBrep } from "./cad-tessellation.ts";
import { createMeshBudget } from "./mesh-budget.ts";
import { combineHealth } from "./shape-health.ts";

const MAX_SHAPE_BYTES = 512 * 1024 * 1024;

/** Every shape that a FreeCAD document holds, whether its tree shows it or not. */
export async function tessellateFreeCad(bytes: Buffer): Promise<Tessellation> {
  const shapes: Tessellation[] = [];
  const budget = createMeshBudget();
  for (const entry of openArchive(bytes).entries) {
    const [, base] = /([^/\\]*)\.bre?p$/i.exec(entry.name) ?? [];
    if (base === undefined) continue;
    const { parts, health } = await tessellateBrep(entry.read(MAX_SHAPE_BYTES), budget);
    shapes.push({ parts: parts.map((part) => ({ ...part, name: `${base}_${part.name}` })), health });
  }
  return { parts: shapes.flatMap(({ parts }) => parts), health: combineHealth(shapes.map(({ health }) => health)) };
}
