import { isPlainRecord } from "../../../common/exact-record.ts";
import { textOf } from "../../../common/product/loose-values.ts";
import { translate } from "../../shell/i18n.ts";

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
  return Object.fromEntries(text.split("\n").flatMap((line) => readLine(line) ?? []));
}

/** Why a typed text can't be saved as attributes; empty when it can. What isn't read of it would be lost. */
export function describeAttributesProblem(text: string): string {
  if (!parseAttributes(text)) return translate("productPreview.attributesInvalid");
  if (isPlainRecord(parseJson(text))) return "";
  const unread = text.split("\n").find((line) => line.trim() && !readLine(line));
  return unread ? translate("productPreview.attributeUnread", unread.trim()) : "";
}

/** Null for what is no attribute; else it stands in a list of its own, as `flatMap` wants it. */
function readLine(line: string): [[name: string, value: string]] | null {
  const [, name = "", value = ""] = /^([^:=：＝]+)[:=：＝](.+)$/.exec(line) ?? [];
  return name.trim() ? [[name.trim(), value.trim()]] : null;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
