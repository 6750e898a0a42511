import {
  areDistinct,
  byteLength,
  type Check,
  exactRecord,
  finiteNumber,
  isPlainRecord,
  listOf,
  nameIsOneOf,
  oneOf,
  plainRecord,
  RefusedValue,
  reasonOf,
  suchThat,
  text,
  wholeNumber,
} from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";

export type StructuredOutputValidator = ReturnType<typeof createStructuredOutputValidator>;

type Type = "object" | "array" | "string" | "number" | "integer" | "boolean" | "null";

/** What a schema may say beside its type, which decides what of it applies. */
interface Keywords<Part> {
  enum?: readonly unknown[];
  properties?: Readonly<Record<string, Part>>;
  required?: readonly string[];
  additionalProperties?: boolean;
  items?: Part;
  minItems?: number;
  maxItems?: number;
  minLength?: number;
  maxLength?: number;
  minimum?: number;
  maximum?: number;
}

interface Schema extends Keywords<Schema> {
  type: Type;
}

const MAX_BYTES = 1_048_576;
const MAX_DEPTH = 64;
const MAX_VALUES = 10_000;

const size = wholeNumber(0, Number.MAX_SAFE_INTEGER);
const number = finiteNumber(-Number.MAX_VALUE);
const boolean = oneOf(true, false);
const someOf = (check: Check<unknown>) => suchThat(listOf(check), (values) => values.length > 0);
const KEYWORDS: Record<Type, Record<string, Check<unknown>>> = {
  object: { properties: plainRecord, required: suchThat(listOf(text()), areDistinct), additionalProperties: boolean },
  array: { items: plainRecord, minItems: size, maxItems: size },
  string: { enum: someOf(text()), minLength: size, maxLength: size },
  number: { enum: someOf(number), minimum: number, maximum: number },
  integer: { enum: someOf(wholeNumber(-Number.MAX_VALUE, Number.MAX_VALUE)), minimum: number, maximum: number },
  boolean: { enum: someOf(boolean) },
  null: { enum: someOf(oneOf(null)) },
};

const FITS: Record<Type, (value: unknown, schema: Schema) => boolean> = {
  object: (value, { required = [] }) => isPlainRecord(value) && required.every((name) => Object.hasOwn(value, name)),
  array: (value, { minItems, maxItems }) => Array.isArray(value) && isWithin(value.length, minItems, maxItems),
  string: (value, { minLength, maxLength }) =>
    typeof value === "string" && isWithin([...value].length, minLength, maxLength),
  number: (value, { minimum, maximum }) => Number.isFinite(value) && isWithin(value as number, minimum, maximum),
  integer: (value, { minimum, maximum }) => Number.isInteger(value) && isWithin(value as number, minimum, maximum),
  boolean: (value) => typeof value === "boolean",
  null: (value) => value === null,
};

/** These would reach into the objects that hold an answer; the others would carry a login or an address along. */
const RESERVED_NAMES = new Set(["__proto__", "prototype", "constructor"]);
const isSecret = nameIsOneOf(`
  apikey accesstoken refreshtoken authorization password secret clientsecret privatekey bearer proxyauthorization
  endpoint
`);

const failures = fixedFailures("structured_output", {
  config_invalid: "Structured output configuration is invalid.",
  invalid_json: "Structured output is not valid JSON.",
  too_large: "Structured output exceeds the size limit.",
  validation_failed: "Structured output validation failed.",
  forbidden: "Structured output contains forbidden data.",
});

/**
 * Reads what a model has answered, which must be JSON of a certain form. The schema is a small part of JSON Schema: each
 * of its records names one type, and beside it only the keywords of the table above.
 */
export function createStructuredOutputValidator({
  schema,
  maxBytes = MAX_BYTES,
}: {
  schema: unknown;
  maxBytes?: number;
}) {
  const compiled = orFail(failures.config_invalid, () => {
    wholeNumber(1, MAX_BYTES)(maxBytes);
    return compile(schema, createWalk());
  });
  return Object.freeze({ parse });

  /** A frozen copy of the value. */
  function parse(source: unknown): unknown {
    if (typeof source !== "string") throw failures.invalid_json();
    if (byteLength(source) > maxBytes) throw failures.too_large();
    const value = orFail(failures.invalid_json, () => JSON.parse(source));
    const refused = (cause: unknown) => failures[reasonOf(cause) === "forbidden" ? "forbidden" : "validation_failed"]();
    return orFail(refused, () => copyChecked(value, compiled, createWalk()));
  }
}

function compile(given: unknown, enter: Walk, depth = 0): Schema {
  enter(depth);
  const type = oneOf(...(Object.keys(KEYWORDS) as Type[]))(plainRecord(given).type);
  const keywords = exactRecord({ type: oneOf(type) }, KEYWORDS[type])(given) as Keywords<unknown>;
  const { properties = {}, required = [], items } = keywords;
  const least = keywords.minItems ?? keywords.minLength ?? keywords.minimum ?? -Infinity;
  const most = keywords.maxItems ?? keywords.maxLength ?? keywords.maximum ?? Infinity;
  if (least > most || !required.every((name) => Object.hasOwn(properties, name))) throw new RefusedValue();
  const compiled = Object.entries(properties).map(([name, part]) => [name, compile(part, enter, depth + 1)]);
  return {
    ...keywords,
    type,
    properties: Object.fromEntries(compiled),
    items: items === undefined ? undefined : compile(items, enter, depth + 1),
  };
}

/** Without a schema, any value will do. */
function copyChecked(value: unknown, schema: Schema | undefined, enter: Walk, depth = 0): unknown {
  enter(depth);
  if (schema && !FITS[schema.type](value, schema)) throw new RefusedValue();
  if (schema?.enum && !schema.enum.some((allowed) => Object.is(allowed, value))) throw new RefusedValue();
  if (Array.isArray(value)) {
    return Object.freeze(value.map((item) => copyChecked(item, schema?.items, enter, depth + 1)));
  }
  if (isPlainRecord(value)) {
    const { properties = {}, additionalProperties = true } = schema ?? {};
    const members = Object.entries(value).map(([name, member]) => {
      if (RESERVED_NAMES.has(name) || isSecret(name)) throw new RefusedValue("forbidden");
      const property = Object.hasOwn(properties, name) ? properties[name] : undefined;
      if (!property && !additionalProperties) throw new RefusedValue();
      return [name, copyChecked(member, property, enter, depth + 1)];
    });
    return Object.freeze(Object.fromEntries(members));
  }
  // JSON can write numbers that are too large to be held.
  if (typeof value === "number" && !Number.isFinite(value)) throw new RefusedValue();
  return value;
}

/** Refuses to go deeper or further than is good for the server. */
type Walk = (depth: number) => void;

function createWalk(): Walk {
  let values = 0;
  return (depth) => {
    values++;
    if (depth > MAX_DEPTH || values > MAX_VALUES) throw new RefusedValue();
  };
}

function isWithin(value: number, least = -Infinity, most = Infinity): boolean {
  return value >= least && value <= most;
}
