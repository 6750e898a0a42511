import { el } from "../../shell/element.ts";
import { type TextKey, translate } from "../../shell/i18n.ts";
import type { PackageAnalysis, PreviewedUnit } from "./source-previews.ts";

/** What the server found inside a package; unfolded when there is something to do. */
export function packageRow({ name, packageAnalysis }: PreviewedUnit): HTMLElement {
  const analysis = packageAnalysis!;
  const needsAction = analysis.status === "review";
  const kind = translate(kindLabel(analysis.kind));
  const title = `${name || kind} · ${kind}`;
  const verdict = translate(needsAction ? "importPreflight.packageReview" : "importPreflight.packageReady");
  const head = [
    el("span", { className: "cut", title }, title),
    el("span", { className: `verdict ${needsAction ? "tone-warn" : "tone-quiet"}` }, verdict),
  ];
  const findings = describePackage(analysis);
  if (findings.length === 0) return el("div", { className: "line" }, ...head);
  return el(
    "details",
    { open: needsAction },
    el("summary", { className: "line" }, ...head),
    ...findings.map(({ text, isProblem }) => el("p", { className: isProblem ? "tone-warn" : "hint" }, text)),
  );
}

/** Those that need something done come first: the list may be longer than what is shown of it. */
export function sortPackages(units: readonly PreviewedUnit[]): PreviewedUnit[] {
  const isUrgent = ({ packageAnalysis }: PreviewedUnit) => Number(packageAnalysis?.status === "review");
  return units.filter(({ packageAnalysis }) => packageAnalysis).sort((a, b) => isUrgent(b) - isUrgent(a));
}

type Finding = { text: string; isProblem?: boolean };

function kindLabel(kind: string): TextKey & `importPreflight.package${string}` {
  if (kind === "obj_dependency_package") return "importPreflight.packageObj";
  if (kind === "3mf_project") return "importPreflight.package3mf";
  return kind.includes("archive") ? "importPreflight.packageZip" : "importPreflight.packageProject";
}

function describePackage(analysis: PackageAnalysis): Finding[] {
  const { kind } = analysis;
  if (kind === "obj_dependency_package") return describeObj(analysis);
  if (kind === "3mf_project") return [describe3mf(analysis)];
  return kind.includes("archive") ? [describeArchive(analysis)] : [];
}

function describeObj({ missingDependencies = [], unsafeReferences = [] }: PackageAnalysis): Finding[] {
  const missing = missingDependencies.join(", ");
  const unsafe = unsafeReferences.join(", ");
  return [
    ...(missing ? [{ text: translate("importPreflight.packageMissing", missing), isProblem: true }] : []),
    ...(unsafe ? [{ text: translate("importPreflight.packageUnsafe", unsafe), isProblem: true }] : []),
  ];
}

function describe3mf({ damaged, opaque, modelParts = 0, objects = 0, buildItems = 0 }: PackageAnalysis): Finding {
  if (damaged) return { text: translate("importPreflight.packageDamaged3mf"), isProblem: true };
  if (opaque) return { text: translate("importPreflight.packageOpaque") };
  return { text: translate("importPreflight.package3mfCounts", modelParts, objects, buildItems) };
}

function describeArchive({ damaged, reason, entryCount = 0, modelFileCount = 0 }: PackageAnalysis): Finding {
  if (damaged) return { text: translate("importPreflight.packageDamagedZip"), isProblem: true };
  if (reason === "empty_archive") return { text: translate("importPreflight.packageEmptyZip"), isProblem: true };
  if (reason === "archive_too_large_for_inline_inspection") return { text: translate("importPreflight.packageOpaque") };
  return { text: translate("importPreflight.packageCounts", entryCount, modelFileCount) };
}
