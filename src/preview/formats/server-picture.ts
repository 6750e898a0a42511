import { hideImageArea, hidePlaceholder, showPicture, showPlaceholder } from "../image-area.ts";
import type { ViewerLoadContext } from "../viewer-load.ts";

/** Shows what the server found in a file in the place of a model; or the reason why it can't be asked. */
export async function showServerPicture(
  source: string | Error,
  context: ViewerLoadContext,
  onLoaded: () => void,
  onError: (error: unknown) => void,
): Promise<void> {
  context.disposeCurrentMesh();
  hidePlaceholder();
  hideImageArea();
  try {
    if (source instanceof Error) throw source;
    if (await showPicture(source, context.isCurrentGen)) onLoaded();
  } catch (error) {
    if (!context.isCurrentGen()) return;
    hideImageArea();
    showPlaceholder();
    onError(error);
  }
}
