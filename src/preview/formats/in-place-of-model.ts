import { hideImageArea, hidePlaceholder, removeMediaElement, showPlaceholder } from "../image-area.ts";
import type { ViewerLoadContext } from "../viewer/viewer-load.ts";

/** Shows something else where a model would stand. `show` answers whether it is there, or rejects when it can't be. */
export async function showInPlaceOfModel(
  show: () => Promise<boolean>,
  context: ViewerLoadContext,
  onLoaded: () => void,
  onError: (error: unknown) => void,
): Promise<void> {
  context.disposeCurrentMesh();
  hidePlaceholder();
  hideImageArea();
  removeMediaElement();
  try {
    if (await show()) onLoaded();
  } catch (error) {
    if (!context.isCurrentGen()) return;
    hideImageArea();
    showPlaceholder();
    onError(error);
  }
}
