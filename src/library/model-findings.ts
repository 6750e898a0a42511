import type { Asset } from "../shell/assets/library-records.ts";
import { translate } from "../shell/i18n.ts";

/** The server's own words for what is wrong with a model file, some around figures, and those that readers get. */
const FINDINGS: readonly (readonly [serverText: RegExp, word: (...figures: number[]) => string])[] = [
  [/^无三角面$/, () => translate("modelFindings.noTriangles")],
  [/^degenerate_triangles$/, () => translate("modelFindings.someDegenerate")],
  [/^(\d+) 个退化面$/, (count) => translate("modelFindings.degenerate", count!)],
  [/^(\d+) 条非流形边$/, (count) => translate("modelFindings.openEdges", count!)],
  [/^文件过小$/, () => translate("modelFindings.tooSmall")],
  [
    /^文件截断：期望 (\d+) 字节，实际 (\d+)$/,
    (expected, actual) => translate("modelFindings.cutOff", actual!, expected!),
  ],
  [/^无 STL 文件$/, () => translate("modelFindings.noStl")],
  [/^文件不存在$/, () => translate("modelFindings.fileMissing")],
];

/** Says it in the page's language; what isn't known here stays as the server says it. */
export function describeFinding(text: string): string {
  for (const [serverText, word] of FINDINGS) {
    const found = serverText.exec(text);
    if (found) return word(...found.slice(1).map(Number));
  }
  return text;
}

/** Everything that is wrong with a model, in one line; empty when nothing is. */
export function describeIssues(health: Asset["health"]): string {
  return (health?.issues ?? []).map(describeFinding).join(", ");
}
