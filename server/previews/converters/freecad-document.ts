/*
 * Unpacks the shapes of a FreeCAD document and turns them into meshes. The document's two XML
 * files tell which shapes are shown, and those are tried first. If they yield no parts, all shapes
 * that aren't empty are converted instead.
 */
import { type Archive, openArchive } from "../../files/archive-reader.ts";
import { type Tessellation, tessellateBrep } from "./cad-tessellation.ts";
import { listShownShapes } from "./freecad-tree.ts";
import { createMeshBudget } from "./mesh-budget.ts";
import { combineHealth } from "./shape-health.ts";

type Entries = Archive["entries"];

const MAX_SHAPE_BYTES = 512 * 1024 * 1024;
const MAX_TREE_BYTES = 128 * 1024 * 1024;

/** What a FreeCAD document shows; where its tree can't be read or shows nothing, every shape that it holds. */
export async function tessellateFreeCad(bytes: Buffer): Promise<Tessellation> {
  const archive = openArchive(bytes);
  // A shape that was never computed has an empty file.
  const shapes = archive.entries.filter(({ name, expandedBytes }) => /\.bre?p$/i.test(name) && expandedBytes > 0);
  const shown = await tessellateAll(findShown(archive, shapes));
  return shown.parts.length > 0 ? shown : tessellateAll(shapes);
}

function findShown({ find }: Archive, shapes: Entries): Entries {
  const readText = (name: string) => find(name)?.read(MAX_TREE_BYTES).toString("utf8") ?? "";
  try {
    const names = listShownShapes(readText("Document.xml"), readText("GuiDocument.xml"));
    return shapes.filter(({ name }) => names.includes(name));
  } catch {
    // An empty list yields no parts, which makes the caller fall back to all shapes. Errors from
    // the conversion itself aren't caught.
    return [];
  }
}

async function tessellateAll(entries: Entries): Promise<Tessellation> {
  const shapes: Tessellation[] = [];
  // All shapes of one pass share this budget; the fallback pass starts with a new one.
  const budget = createMeshBudget();
  for (const entry of entries) {
    // The match can't fail, since only names ending in .brp or .brep get here. "a/Box.brp" gives
    // "Box", which goes before each part's name.
    const [, base] = /([^/\\]*)\.\w+$/.exec(entry.name)!;
    const { parts, health } = await tessellateBrep(entry.read(MAX_SHAPE_BYTES), budget);
    shapes.push({ parts: parts.map((part) => ({ ...part, name: `${base}_${part.name}` })), health });
  }
  return { parts: shapes.flatMap(({ parts }) => parts), health: combineHealth(shapes.map(({ health }) => health)) };
}
