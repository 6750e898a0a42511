import { showPicture } from "../image-area.ts";
import type { ViewerLoadContext } from "../viewer/viewer-load.ts";
import { showInPlaceOfModel } from "./in-place-of-model.ts";

/** Shows what the server found in a file in the place of a model; or the reason why it can't be asked. */
export function showServerPicture(
  source: string | Error,
  context: ViewerLoadContext,
  onLoaded: () => void,
  onError: (error: unknown) => void,
): Promise<void> {
  const show = async () => {
    if (source instanceof Error) throw source;
    return showPicture(source, context.isCurrentGen);
  };
  return showInPlaceOfModel(show, context, onLoaded, onError);
}
