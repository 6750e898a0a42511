/** Something drawn in a DXF file: a type, and values under numbers that tell what they mean. */
export interface DxfEntity {
  type: string;
  /** The first value of a code. */
  text(code: number): string | undefined;
  /** The same as a number; what isn't one counts as missing. */
  number(code: number): number | undefined;
  /** All values of a code, NaN for what isn't a number. */
  numbers(code: number): number[];
}

type Pair = readonly [code: number, value: string];

/** What the drawing of a DXF file consists of, in its order. The bytes are read piece by piece, since files can be long. */
export function readDxfEntities(bytes: Buffer): Iterable<DxfEntity> {
  return groupIntoEntities(extractEntitiesSection(parseDxfPairs(bytes)));
}

/** Two lines are a pair: a number and its value. A stray line shifts everything after it. */
function* parseDxfPairs(bytes: Buffer): Generator<Pair> {
  let codeLine: string | undefined;
  for (const line of linesOf(bytes)) {
    if (codeLine === undefined) {
      codeLine = line;
      continue;
    }
    const code = Number.parseInt(codeLine, 10);
    codeLine = undefined;
    if (!Number.isNaN(code)) yield [code, line];
  }
}

const LINE_FEED = 10;

function* linesOf(bytes: Buffer): Generator<string> {
  for (let start = 0; start <= bytes.length; ) {
    const end = bytes.indexOf(LINE_FEED, start);
    const line = bytes.toString("utf8", start, end < 0 ? undefined : end);
    yield line.trim();
    if (end < 0) return;
    start = end + 1;
  }
}

function* extractEntitiesSection(pairs: Iterable<Pair>): Generator<Pair> {
  let isInside = false;
  let previous: Pair | undefined;
  for (const pair of pairs) {
    if (isInside && is(pair, 0, "ENDSEC")) return;
    if (isInside) yield pair;
    else isInside = is(pair, 2, "ENTITIES") && previous !== undefined && is(previous, 0, "SECTION");
    previous = pair;
  }
}

function is([code, value]: Pair, wantedCode: number, wantedValue: string): boolean {
  return code === wantedCode && value === wantedValue;
}

function* groupIntoEntities(pairs: Iterable<Pair>): Generator<DxfEntity> {
  let open: { type: string; values: Map<number, string[]> } | undefined;
  for (const [code, value] of pairs) {
    if (code === 0) {
      if (open) yield toEntity(open.type, open.values);
      open = { type: value, values: new Map() };
      continue;
    }
    const values = open?.values.get(code);
    if (values) values.push(value);
    else open?.values.set(code, [value]);
  }
  if (open) yield toEntity(open.type, open.values);
}

function toEntity(type: string, values: ReadonlyMap<number, readonly string[]>): DxfEntity {
  const text = (code: number) => values.get(code)?.[0];
  const numbers = (code: number) => (values.get(code) ?? []).map(toNumber);
  const number = (code: number) => {
    const value = toNumber(text(code) ?? "");
    return Number.isNaN(value) ? undefined : value;
  };
  return { type, text, number, numbers };
}

/** The number that a value begins with. None is so large that it can't be written. */
function toNumber(value: string): number {
  const number = Number.parseFloat(value);
  return Number.isFinite(number) ? number : Number.NaN;
}
