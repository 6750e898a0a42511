interface ExrField {
  name: string;
  type: string;
  /** Where its value begins. */
  start: number;
}

/** How long a value of a type is. A channel list is looked at more closely; all others can be of any length. */
const VALUE_BYTES: ReadonlyMap<string, number> = new Map([
  ["box2i", 16],
  ["chromaticities", 32],
  ["compression", 1],
  ["envmap", 1],
  ["float", 4],
  ["int", 4],
  ["lineOrder", 1],
  ["rational", 8],
  ["tiledesc", 9],
  ["timecode", 8],
  ["v2f", 8],
  ["v3f", 12],
]);
const FIRST_FIELD = 8;
const MULTI_PART = 16;
/** Some pictures store their colours for every second pixel only; hardly any for fewer. */
const MAX_SAMPLING = 4;

const damaged = () => new Error("EXR header is damaged");

/**
 * The fields in an OpenEXR file's header, of all its parts. Fails when a field isn't as long as it says or the header has
 * no end: the decoder relies on both, and would go on forever.
 */
export function readExrFields(bytes: Buffer): ExrField[] {
  const isMultiPart = ((bytes[5] ?? 0) & MULTI_PART) !== 0;
  const fields: ExrField[] = [];
  let partStart = -1;
  for (let at = FIRST_FIELD; ; ) {
    const [name, typeStart] = readText(bytes, at);
    if (name === "") {
      // An empty name ends a part, and an empty part ends the header.
      if (!isMultiPart || partStart === fields.length) return fields;
      partStart = fields.length;
      at = typeStart;
      continue;
    }
    const [type, sizeStart] = readText(bytes, typeStart);
    if (sizeStart + 4 > bytes.length) throw damaged();
    const start = sizeStart + 4;
    at = start + bytes.readUInt32LE(sizeStart);
    const isWhole =
      type === "chlist" ? isChannelList(bytes, start, at) : at - start === (VALUE_BYTES.get(type) ?? at - start);
    if (at > bytes.length || !isWhole) throw damaged();
    fields.push({ name, type, start });
  }
}

/** Each channel has a name, 8 bytes of its own, and how many pixels share a value across and down. */
function isChannelList(bytes: Buffer, start: number, end: number): boolean {
  let at = start;
  while (at < end - 1) {
    at = readText(bytes, at)[1] + 16;
    if (at > bytes.length) return false;
    const [across, down] = [bytes.readUInt32LE(at - 8), bytes.readUInt32LE(at - 4)];
    if (Math.max(across, down) > MAX_SAMPLING) return false;
  }
  return at === end - 1;
}

/** A text up to its closing zero, and what comes after that. */
function readText(bytes: Buffer, start: number): [text: string, next: number] {
  const end = bytes.indexOf(0, start);
  if (end < start) throw damaged();
  return [bytes.toString("latin1", start, end), end + 1];
}
