import type { PackedMeshPart } from "../../formats/mesh-parts.ts";
import { createMeshBudget, type MeshBudget } from "./mesh-budget.ts";
import {
  type Location,
  type ModelReader,
  type Native,
  type OpenCascade,
  type Shape,
  type Triangulation,
  withOpenCascade,
} from "./opencascade.ts";
import { checkShapeHealth, type ShapeHealth } from "./shape-health.ts";

export interface Tessellation {
  /** One for each solid. */
  parts: PackedMeshPart[];
  health: ShapeHealth;
}

/** In the model's own unit of length, and radians: good enough to look at, not to make something from. */
const LINEAR_DEFLECTION = 0.1;
const ANGULAR_DEFLECTION = 0.5;
/** Of a shape's diagonal, for what is larger than a metre: a house as fine as a screw would take minutes. */
const RELATIVE_DEFLECTION = 1 / 10_000;

export function tessellateStep(bytes: Uint8Array): Promise<Tessellation> {
  return tessellate(bytes, "step", (oc, path, keep) =>
    readModel(oc, "STEP", keep(new oc.STEPControl_Reader_1()), path),
  );
}

export function tessellateIges(bytes: Uint8Array): Promise<Tessellation> {
  return tessellate(bytes, "igs", (oc, path, keep) => readModel(oc, "IGES", keep(new oc.IGESControl_Reader_1()), path));
}

/** A shape as FreeCAD stores it. Several of one file share a budget. */
export function tessellateBrep(bytes: Uint8Array, budget?: MeshBudget): Promise<Tessellation> {
  return tessellate(bytes, "brep", readBrep, budget);
}

/** Has an object deleted when the file is done, and answers it. */
type Keep = <Kept extends Native>(object: Kept) => Kept;
type ReadShape = (oc: OpenCascade, path: string, keep: Keep) => Shape;

let scratchFiles = 0;

function tessellate(bytes: Uint8Array, ending: string, read: ReadShape, budget = createMeshBudget()) {
  return withOpenCascade((oc): Tessellation => {
    const path = tmpPath(ending);
    const kept: Native[] = [];
    const keep: Keep = (object) => {
      kept.push(object);
      return object;
    };
    oc.FS.writeFile(path, bytes);
    try {
      const shape = keep(read(oc, path, keep));
      const health = checkShapeHealth(oc, shape);
      const deflection = Math.max(LINEAR_DEFLECTION, diagonalOf(oc, shape) * RELATIVE_DEFLECTION);
      keep(new oc.BRepMesh_IncrementalMesh_2(shape, deflection, false, ANGULAR_DEFLECTION, false));
      const parts = shapeToParts(oc, shape, budget);
      // After a failure nothing of them is left in the runtime's memory.
      for (const object of kept.reverse()) object.delete();
      return { parts, health };
    } finally {
      oc.FS.unlink(path);
    }
  });
}

/** With a longer name the runtime wouldn't find its own file. */
function tmpPath(ending: string): string {
  return `/i${scratchFiles++ % 10}.${ending}`;
}

function readModel(oc: OpenCascade, format: string, reader: ModelReader, path: string): Shape {
  const status = reader.ReadFile(path);
  if (status !== oc.IFSelect_ReturnStatus.IFSelect_RetDone) {
    throw new Error(`${format} file could not be read (status ${status.value})`);
  }
  reader.TransferRoots();
  const shape = reader.OneShape();
  if (shape.IsNull()) throw new Error(`${format} file contained no shape`);
  return shape;
}

function readBrep(oc: OpenCascade, path: string, keep: Keep): Shape {
  const shape = new oc.TopoDS_Shape();
  const progress = keep(new oc.Handle_Message_ProgressIndicator_1());
  const isRead = oc.BRepTools.Read_2(shape, path, keep(new oc.BRep_Builder()), progress);
  if (!isRead || shape.IsNull()) throw new Error("BRep file could not be read");
  return shape;
}

function diagonalOf(oc: OpenCascade, shape: Shape): number {
  const box = new oc.Bnd_Box_1();
  oc.BRepBndLib.Add(shape, box, false);
  const diagonal = Math.sqrt(box.SquareExtent());
  box.delete();
  return diagonal;
}

function shapeToParts(oc: OpenCascade, shape: Shape, budget: MeshBudget): PackedMeshPart[] {
  const parts: PackedMeshPart[] = [];
  const addPart = (root: Shape) => {
    const mesh = facesToVertsTris(oc, root, budget);
    if (mesh.indices.length > 0) parts.push({ name: `part_${parts.length + 1}`, ...mesh });
  };
  const solids = forEachShape(oc, shape, "TopAbs_SOLID", addPart);
  if (solids === 0) addPart(shape);
  // A solid that isn't quite closed is read as a shell, and may be most of the model.
  else forEachShape(oc, shape, "TopAbs_SHELL", addPart, "TopAbs_SOLID");
  return parts;
}

/** Goes through the shapes of a kind at any depth, in the model's order. Answers how many there are. */
function forEachShape(
  oc: OpenCascade,
  root: Shape,
  kind: "TopAbs_SOLID" | "TopAbs_SHELL" | "TopAbs_FACE",
  use: (found: Shape) => void,
  outside: "TopAbs_SOLID" | "TopAbs_SHAPE" = "TopAbs_SHAPE",
): number {
  const explorer = new oc.TopExp_Explorer_2(root, oc.TopAbs_ShapeEnum[kind], oc.TopAbs_ShapeEnum[outside]);
  let count = 0;
  for (; explorer.More(); explorer.Next()) {
    const found = explorer.Current();
    use(found);
    found.delete();
    count++;
  }
  explorer.delete();
  return count;
}

interface MeshedFace {
  triangulation: Triangulation;
  place: Location;
  isReversed: boolean;
}

/** Faces don't share their vertices: one on a common edge is there once for each. */
function facesToVertsTris(oc: OpenCascade, root: Shape, budget: MeshBudget) {
  const faces: MeshedFace[] = [];
  const handles: Native[] = [];
  let vertices = 0;
  let triangles = 0;
  forEachShape(oc, root, "TopAbs_FACE", (found) => {
    const face = oc.TopoDS.Face_1(found);
    const place = new oc.TopLoc_Location_1();
    const handle = oc.BRep_Tool.Triangulation(face, place);
    handles.push(face, place, handle);
    if (handle.IsNull()) return;
    const triangulation = handle.get();
    const isReversed = face.Orientation_1() === oc.TopAbs_Orientation.TopAbs_REVERSED;
    faces.push({ triangulation, place, isReversed });
    budget.take(triangulation.NbNodes() + triangulation.NbTriangles());
    vertices += triangulation.NbNodes();
    triangles += triangulation.NbTriangles();
  });

  const positions = new Float32Array(vertices * 3);
  const indices = new Uint32Array(triangles * 3);
  let firstVertex = 0;
  let firstTriangle = 0;
  for (const { triangulation, place, isReversed } of faces) {
    writePositions(triangulation, place, positions.subarray(firstVertex * 3));
    writeIndices(triangulation, isReversed, firstVertex, indices.subarray(firstTriangle * 3));
    firstVertex += triangulation.NbNodes();
    firstTriangle += triangulation.NbTriangles();
  }
  for (const handle of handles) handle.delete();
  return { positions, indices };
}

function writePositions(triangulation: Triangulation, place: Location, positions: Float32Array): void {
  const move = applyLocation(place);
  const count = triangulation.NbNodes();
  for (let node = 0; node < count; node++) {
    const point = triangulation.Node(node + 1);
    positions.set(move(point.X(), point.Y(), point.Z()), node * 3);
    point.delete();
  }
}

/** With the other side out, a triangle's corners go round the other way. */
function writeIndices(
  triangulation: Triangulation,
  isReversed: boolean,
  firstVertex: number,
  indices: Uint32Array,
): void {
  const corners = isReversed ? [1, 3, 2] : [1, 2, 3];
  const count = triangulation.NbTriangles();
  for (let index = 0; index < count; index++) {
    const triangle = triangulation.Triangle(index + 1);
    corners.forEach((corner, place) => {
      indices[index * 3 + place] = triangle.Value(corner) - 1 + firstVertex;
    });
    triangle.delete();
  }
}

type Coordinates = [x: number, y: number, z: number];

/** Answers what puts the points of a face where the face is placed. */
function applyLocation(place: Location): (...point: Coordinates) => Coordinates {
  if (place.IsIdentity()) return (...point) => point;
  const transformation = place.Transformation();
  const rows = [1, 2, 3].map((row) => [1, 2, 3, 4].map((column) => transformation.Value(row, column)));
  transformation.delete();
  return (x, y, z) => rows.map(([a, b, c, d]) => a! * x + b! * y + c! * z + d!) as Coordinates;
}
