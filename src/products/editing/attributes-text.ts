import { isPlainRecord } from "../../../common/exact-record.ts";
import { textOf } from "../../../common/product/loose-values.ts";

/**
 * Reads attributes as people write them: as JSON, or one a line, such as "Material: PLA", "colour=black" or "材质：PLA".
 * Null for JSON with a mistake in it: taken for lines, it would become rubbish.
 */
export function parseAttributes(text: string): Record<string, string> | null {
  const json = parseJson(text);
  if (isPlainRecord(json)) {
    return Object.fromEntries(
      Object.entries(json)
        .map(([name, value]) => [name, textOf(value)])
        .filter(([, value]) => value),
    );
  }
  if (text.trimStart().startsWith("{")) return null;
  const lines = text.split("\n").flatMap((line) => {
    const [, name = "", value = ""] = /^([^:=：＝]+)[:=：＝](.+)$/.exec(line) ?? [];
    return name.trim() ? [[name.trim(), value.trim()]] : [];
  });
  return Object.fromEntries(lines);
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
