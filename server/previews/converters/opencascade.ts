import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { dirname } from "node:path";
import { compileFunction } from "node:vm";

/** An object in the runtime's own memory. It stays there until it is deleted. */
export interface Native {
  delete(): void;
}

export interface Shape extends Native {
  IsNull(): boolean;
  Orientation_1(): unknown;
}

interface Point extends Native {
  X(): number;
  Y(): number;
  Z(): number;
}

export interface Triangulation {
  NbNodes(): number;
  NbTriangles(): number;
  /** Counted from 1, as everything here. */
  Node(index: number): Point;
  Triangle(index: number): Native & { Value(corner: number): number };
}

export interface Location extends Native {
  IsIdentity(): boolean;
  Transformation(): Native & { Value(row: number, column: number): number };
}

export interface ModelReader extends Native {
  ReadFile(path: string): { value: number };
  TransferRoots(): unknown;
  OneShape(): Shape;
}

interface Explorer extends Native {
  More(): boolean;
  Next(): void;
  Current(): Shape;
}

type Enumeration<Name extends string> = Readonly<Record<Name, { value: number }>>;

/** What is used here of OpenCASCADE. A number at the end of a name tells its overloads apart. */
export interface OpenCascade {
  FS: {
    writeFile(path: string, content: Uint8Array): void;
    unlink(path: string): void;
    streams: ({ fd: number } | null)[];
    close(stream: { fd: number }): void;
  };
  /** All of its memory, which can grow but not shrink. */
  HEAPU8: Uint8Array;
  stackSave(): number;
  stackRestore(top: number): void;
  STEPControl_Reader_1: new () => ModelReader;
  IGESControl_Reader_1: new () => ModelReader;
  IFSelect_ReturnStatus: Enumeration<"IFSelect_RetDone">;
  TopoDS_Shape: new () => Shape;
  BRep_Builder: new () => Native;
  Handle_Message_ProgressIndicator_1: new () => Native;
  BRepTools: { Read_2(shape: Shape, path: string, builder: Native, progress: Native): boolean };
  Bnd_Box_1: new () => Native & { SquareExtent(): number };
  BRepBndLib: { Add(shape: Shape, box: Native, useTriangulation: boolean): void };
  BRepCheck_Analyzer: new (shape: Shape, withGeometry: boolean) => Native & { IsValid_2(): boolean };
  ShapeFix_Shape_2: new (shape: Shape) => Native & { Perform(progress: Native): boolean; Shape(): Shape };
  BRepMesh_IncrementalMesh_2: new (
    shape: Shape,
    linearDeflection: number,
    isRelative: boolean,
    angularDeflection: number,
    inParallel: boolean,
  ) => Native;
  TopAbs_ShapeEnum: Enumeration<"TopAbs_SOLID" | "TopAbs_SHELL" | "TopAbs_FACE" | "TopAbs_SHAPE">;
  TopAbs_Orientation: Enumeration<"TopAbs_REVERSED">;
  TopExp_Explorer_2: new (shape: Shape, wanted: unknown, excluded: unknown) => Explorer;
  TopoDS: { Face_1(shape: Shape): Shape };
  TopLoc_Location_1: new () => Location;
  BRep_Tool: { Triangulation(face: Shape, location: Location): Native & { IsNull(): boolean; get(): Triangulation } };
}

type StartRuntime = (options: {
  wasmBinary: Uint8Array;
  print(text: string): void;
  printErr(text: string): void;
}) => Promise<OpenCascade>;

interface Runtime {
  oc: OpenCascade;
  /** Makes it as it was when it had just started. */
  reset(): void;
}

/** Memory that has grown further is given back, by starting anew. */
const MAX_KEPT_BYTES = 512 * 1024 * 1024;

let runtime: Promise<Runtime> | undefined;

/**
 * Does something with OpenCASCADE, which takes seconds and much memory to start and is kept. A failure leaves its memory
 * in disorder, so the next file gets the memory of the start.
 */
export async function withOpenCascade<Result>(use: (oc: OpenCascade) => Result): Promise<Result> {
  runtime ??= startRuntime().then(rememberStart);
  const { oc, reset } = await runtime;
  try {
    return use(oc);
  } catch (error) {
    if (oc.HEAPU8.length > MAX_KEPT_BYTES) runtime = undefined;
    else reset();
    throw toError(error);
  }
}

function rememberStart(oc: OpenCascade): Runtime {
  const memory = oc.HEAPU8.slice();
  const stackTop = oc.stackSave();
  const openFiles = oc.FS.streams.length;
  return { oc, reset };

  function reset(): void {
    oc.HEAPU8.set(memory);
    oc.HEAPU8.fill(0, memory.length);
    oc.stackRestore(stackTop);
    for (const file of oc.FS.streams.slice(openFiles)) if (file) oc.FS.close(file);
  }
}

/**
 * Only our own code throws plain errors. OpenCASCADE's arrive as places in its memory, or as errors of JavaScript when
 * that memory is full or in disorder; neither tells anybody anything.
 */
export function toError(failure: unknown): Error {
  const isOurs = failure instanceof Error && failure.constructor === Error;
  return isOurs ? failure : new Error("The shape can't be processed: it is damaged or too large.");
}

const SCRIPT = "opencascade.js/dist/opencascade.wasm.js";
const HOOKED_EVENTS = ["uncaughtException", "unhandledRejection"] as const;

/** The package is made for bundlers: Node can load its script neither as a module nor without the names that it expects. */
async function startRuntime(): Promise<OpenCascade> {
  const require = createRequire(import.meta.url);
  const path = require.resolve(SCRIPT);
  const script = await readFile(path, "utf8");
  const body = script.replace(/export default opencascade;\s*$/, "return opencascade;");
  const load = compileFunction(body, ["require", "__filename", "__dirname"]);
  const wasmBinary = await readFile(path.replace(/js$/, "wasm"));
  const silent = () => {};

  const listenersBefore = HOOKED_EVENTS.map((event) => process.listeners(event as "uncaughtException"));
  const start: StartRuntime = load(require, path, dirname(path));
  const oc = await start({ wasmBinary, print: silent, printErr: silent });
  // It takes the failures of the whole process for its own.
  HOOKED_EVENTS.forEach((event, index) => {
    for (const listener of process.listeners(event as "uncaughtException")) {
      if (!listenersBefore[index]!.includes(listener)) process.off(event, listener);
    }
  });
  return oc;
}
