import { translate } from "../../shell/i18n.ts";
import { hideImageArea, removeMediaElement, showPlaceholder } from "../image-area.ts";
import type { ViewerHandler } from "../viewer/viewer-load.ts";

/** The programs that can export what only they can read. */
const unsupportedCadProducts: Readonly<Record<string, string>> = {
  sldprt: "SolidWorks",
  sldasm: "SolidWorks",
  jt: "NX / Teamcenter",
  x_t: "Parasolid",
  x_b: "Parasolid",
  sat: "ACIS",
  sab: "ACIS",
  ipt: "Inventor",
  iam: "Inventor",
  prt: "NX / Creo",
};

/** Says how to get a file that can be shown. */
export const unsupportedCadHintHandler: ViewerHandler = {
  exts: Object.keys(unsupportedCadProducts),
  load(_url, extension, _archiveMatch, context, onLoaded) {
    context.disposeCurrentMesh();
    hideImageArea();
    removeMediaElement();
    showPlaceholder(
      translate("viewer.unsupportedCadHint", extension.toUpperCase(), unsupportedCadProducts[extension]!),
    );
    onLoaded();
  },
};
