import { type OpenCascade, type Shape, toError } from "./opencascade.ts";

/** Whether a solid is sound, as far as that can be told. */
export interface ShapeHealth {
  /** Null when the check itself failed. */
  valid: boolean | null;
  issues: string[];
  /** Whether an unsound shape could be mended. */
  repairable?: boolean;
}

const UNSOUND = "Shape failed BRepCheck_Analyzer validity check (e.g. non-manifold edges, gaps, self-intersections)";

/** Looks at a shape and leaves it as it is. Whatever happens, it can still be shown. */
export function checkShapeHealth(oc: OpenCascade, shape: Shape): ShapeHealth {
  try {
    if (isValid(oc, shape)) return { valid: true, issues: [] };
  } catch (error) {
    return { valid: null, issues: [`Health check itself failed: ${toError(error).message}`] };
  }
  return { valid: false, issues: [UNSOUND], repairable: isRepairable(oc, shape) };
}

/** The health of several shapes as one. Those that needn't or can't be checked don't speak against a repair. */
export function combineHealth(shapes: readonly ShapeHealth[]): ShapeHealth {
  return {
    valid: shapes.every(({ valid }) => valid === true),
    issues: shapes.flatMap(({ issues }) => issues),
    repairable: shapes.every(({ repairable }) => repairable !== false),
  };
}

function isValid(oc: OpenCascade, shape: Shape): boolean {
  const analyzer = new oc.BRepCheck_Analyzer(shape, true);
  const valid = analyzer.IsValid_2();
  analyzer.delete();
  return valid;
}

function isRepairable(oc: OpenCascade, shape: Shape): boolean {
  try {
    const fixer = new oc.ShapeFix_Shape_2(shape);
    const progress = new oc.Handle_Message_ProgressIndicator_1();
    fixer.Perform(progress);
    const fixed = fixer.Shape();
    const valid = isValid(oc, fixed);
    for (const object of [fixed, progress, fixer]) object.delete();
    return valid;
  } catch {
    return false;
  }
}
