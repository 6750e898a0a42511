import { translate } from "../../shell/i18n.ts";
import { grouped } from "../../texts/wording.ts";

interface ImportedItem {
  name?: string | null;
  reason?: string | null;
}

const MAX_KINDS = 20;

/** "Unsupported files: 49 .lys, 10 .scad, 1 other"; empty when there are none. */
export function describeUnsupported(items: readonly ImportedItem[]): string {
  const unsupported = items.filter(({ reason }) => reason === "unsupported_extension");
  if (unsupported.length === 0) return "";
  const counts = new Map<string, number>();
  for (const { name } of unsupported) {
    const ending = endingOf(name ?? "");
    if (ending) counts.set(ending, (counts.get(ending) ?? 0) + 1);
  }
  const kinds = [...counts].sort(([, one], [, other]) => other - one).slice(0, MAX_KINDS);
  const others = kinds.reduce((left, [, count]) => left - count, unsupported.length);
  const parts = kinds.map(([ending, count]) => `${grouped(count)} ${ending}`);
  if (others > 0) parts.push(translate("importReceipt.otherFiles", others));
  return translate("importReceipt.unsupported", parts.join(", "));
}

/** ".lys"; empty for a name without one. */
function endingOf(name: string): string {
  const [, ending = ""] = /[^/\\](\.[^./\\\s]+)$/.exec(name) ?? [];
  return ending.toLowerCase();
}
