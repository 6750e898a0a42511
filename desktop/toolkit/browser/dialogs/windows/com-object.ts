import koffi from "koffi";

/** A method: its place in the object's table, where Windows' headers list them all, what it takes and what it gives back. */
export interface Method {
  place: number;
  takes?: readonly string[];
  gives?: "void *" | "uint32";
}

/** A function or method of Windows' has failed. The result reads as in its headers. */
export class WindowsFailure extends Error {
  readonly result: number;
  constructor(result: number) {
    super(`Windows says 0x${(result >>> 0).toString(16)}.`);
    this.result = result >>> 0;
  }
}

const IN_THIS_PROCESS = 1; // CLSCTX_INPROC_SERVER

/** Makes one of Windows' own objects. None is ever released, nor is what it gives: the process ends with its one dialog. */
export function createObject(kind: string, face: string): bigint {
  const ole32 = koffi.load("ole32.dll");
  const initialize = ole32.func("int32 __stdcall OleInitialize(void *reserved)");
  const create = ole32.func(
    "int32 __stdcall CoCreateInstance(void *kind, void *outer, uint32 context, void *face, _Out_ void **object)",
  );
  const object: [bigint | null] = [null];
  refuseFailure(initialize(null));
  refuseFailure(create(guid(kind), null, IN_THIS_PROCESS, guid(face), object));
  return object[0]!;
}

/** Answers what the method gives. Koffi has pointers as bigints. */
export function callMethod(object: bigint, { place, takes = [], gives }: Method, ...values: unknown[]): bigint {
  const given: [bigint | number] = [0];
  const [type, room] = gives ? [[koffi.out(`${gives} *`)], [given]] : [[], []];
  const methods = koffi.decode(object, "void *");
  const method = koffi.decode(methods, place * koffi.sizeof("void *"), "void *");
  const prototype = koffi.proto("__stdcall", null, "int32", ["void *", ...takes, ...type]);
  refuseFailure(koffi.call(method, prototype, object, ...values, ...room));
  return BigInt(given[0]);
}

/** Windows' functions tell a failure by a number below 0. */
export function refuseFailure(result: number): void {
  if (result < 0) throw new WindowsFailure(result);
}

/** The 16 bytes of an id such as "dc1c5a9c-e88a-4dde-a5a1-60f82a20aef7": its first three numbers have their low bytes first. */
function guid(id: string): Buffer {
  const bytes = Buffer.from(id.replaceAll("-", ""), "hex");
  bytes.subarray(0, 4).swap32();
  bytes.subarray(4, 8).swap16();
  return bytes;
}
