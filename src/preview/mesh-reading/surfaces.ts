import {
  type BufferGeometry,
  type InstancedMesh,
  Matrix3,
  Matrix4,
  type Mesh,
  type Object3D,
  type SkinnedMesh,
  Vector3,
} from "three";
import type { Surface } from "./packed-mesh.ts";

export interface ObjectSettings {
  /** Whether the file's own normals are worth keeping; loaders also make up some. */
  keepsNormals?: boolean;
  /** The name of a mesh without one, by its number. */
  nameless?: (index: number) => string;
}

export function surfaceOfGeometry(geometry: BufferGeometry): Surface {
  const positions = geometry.getAttribute("position")?.array;
  return { name: "", positions: Float32Array.from(positions ?? []), indices: geometry.index?.array };
}

/** The meshes of an object tree, each moved, turned, bent and scaled to where it is seen. */
export function* surfacesOfObject(root: Object3D, { keepsNormals, nameless }: ObjectSettings = {}): Generator<Surface> {
  root.updateMatrixWorld(true);
  const meshes: Mesh[] = [];
  root.traverse((object) => {
    if ("isMesh" in object) meshes.push(object as Mesh);
  });
  let index = 0;
  for (const mesh of meshes) {
    if (!mesh.geometry.getAttribute("position")?.count) continue;
    for (const place of placesOf(mesh)) {
      yield { name: mesh.name || (nameless?.(index) ?? ""), ...surfaceAt(mesh, place, keepsNormals) };
      index++;
    }
  }
}

/** One, or several when the file repeats the mesh. */
function placesOf(mesh: Mesh): Matrix4[] {
  if (!("isInstancedMesh" in mesh)) return [mesh.matrixWorld];
  const repeated = mesh as unknown as InstancedMesh;
  return Array.from({ length: repeated.count }, (_, instance) => {
    const place = new Matrix4();
    repeated.getMatrixAt(instance, place);
    return place.premultiply(mesh.matrixWorld);
  });
}

function surfaceAt(mesh: Mesh, place: Matrix4, keepsNormals = false): Omit<Surface, "name"> {
  const { geometry } = mesh;
  const isBent = "isSkinnedMesh" in mesh || Boolean(geometry.morphAttributes.position);
  const given = keepsNormals && !isBent ? geometry.getAttribute("normal") : null;
  const turn = new Matrix3().getNormalMatrix(place);
  const normal = new Vector3();
  return {
    positions: collect(geometry.getAttribute("position").count, (vertex, point) =>
      (mesh as SkinnedMesh).getVertexPosition(vertex, point).applyMatrix4(place),
    ),
    normals:
      given && collect(given.count, (vertex) => normal.fromBufferAttribute(given, vertex).applyNormalMatrix(turn)),
    indices: place.determinant() < 0 ? mirrored(geometry) : geometry.index?.array,
  };
}

function collect(count: number, read: (vertex: number, into: Vector3) => Vector3): Float32Array {
  const values = new Float32Array(count * 3);
  const into = new Vector3();
  for (let vertex = 0; vertex < count; vertex++) read(vertex, into).toArray(values, vertex * 3);
  return values;
}

/** A mirrored mesh is inside out until its triangles turn the other way. */
function mirrored({ index, attributes }: BufferGeometry): Uint32Array {
  const corners = index
    ? Uint32Array.from(index.array)
    : Uint32Array.from({ length: attributes.position!.count }, (_, i) => i);
  for (let corner = 0; corner + 2 < corners.length; corner += 3) {
    const first = corners[corner]!;
    corners[corner] = corners[corner + 1]!;
    corners[corner + 1] = first;
  }
  return corners;
}
