import { fileDisplayName, filePreviewUrl } from "../../detail/asset-files.ts";
import { dragAssetFile } from "../../detail/files/file-drag.ts";
import type { ProductFile } from "../product.ts";

/** Drags a file to another program. Only the desktop can hand out the file itself; a browser gives its address. */
export function dragProductFile(event: DragEvent, { asset, file }: Pick<ProductFile, "asset" | "file">): void {
  dragAssetFile(event, asset, file);
  if (event.defaultPrevented) return;
  event.dataTransfer?.setData("text/plain", fileDisplayName(file));
  const url = filePreviewUrl(asset, file);
  if (url) event.dataTransfer?.setData("text/uri-list", new URL(url, location.href).href);
}
