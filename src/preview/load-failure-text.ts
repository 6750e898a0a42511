import { translate } from "../shell/i18n.ts";

/** A toolpath is seen by the picture that its slicer has put into the file. Many put none: nothing is wrong with it then. */
const SHOWN_BY_OWN_PICTURE: ReadonlySet<string> = new Set(["gcode", "gco"]);

/** What stands in the place of a model that can't be shown. */
export function loadFailureText(extension: string): string {
  if (SHOWN_BY_OWN_PICTURE.has(extension)) return translate("viewer.noBuiltinPreview", extension.toUpperCase());
  return translate("viewer.modelLoadFailed");
}
