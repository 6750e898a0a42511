/*
 * Shows one file of a product large, or the asset's cover when there is no main picture with an
 * address. show picks the main picture by itself until choose has been called; from then on the
 * user's choice stays. Each change passes through clear, which ends the loading or playing of the
 * file before and resets what can be dragged.
 */
import { fileDisplayName, fileExtension } from "../../detail/asset-files.ts";
import { createNoPreviewHint, renderMedia } from "../../preview/render-media.ts";
import { assetCoverUrl } from "../../shell/assets/asset-addresses.ts";
import { el } from "../../shell/element.ts";
import { icon } from "../../shell/icon-element.ts";
import { findMainPicture, type Product, type ProductFile } from "../product.ts";
import { createCopyButton } from "./copy-button.ts";
import { dragProductFile } from "./file-drag.ts";

/** Shows one picture, video or document of a product large: the main picture, until the user chooses something. */
export function createPreviewArea() {
  const content = el("div", { className: "dynamic-media" });
  const caption = el("figcaption", { className: "row" });
  const root = el("figure", { className: "product-preview" }, el("div", {}, content), caption);
  // The file that a drag hands out. It is undefined while a cover is shown, and root isn't
  // draggable then.
  let shownFile: ProductFile | undefined;
  // Never set back, so after one choice later calls of show change nothing.
  let hasChosen = false;
  /** Ends what is loading or playing. */
  let ending = new AbortController();
  root.addEventListener("dragstart", (event) => shownFile && dragProductFile(event, shownFile));
  return { root, show, choose, stop: () => ending.abort() };

  function show(product: Product): void {
    const main = findMainPicture(product);
    // Compares addresses, not objects: the card calls show again when linked assets arrive, and
    // the same picture needn't be loaded anew.
    const isShownAlready = main?.url && main.url === shownFile?.url;
    if (hasChosen || isShownAlready) return;
    if (main?.url) showFile(main);
    else showCover(assetCoverUrl(product.asset));
  }

  function choose(file: ProductFile): void {
    hasChosen = true;
    showFile(file);
  }

  function showFile(shown: ProductFile): void {
    const name = fileDisplayName(shown.file);
    const extension = fileExtension(shown.file);
    // Has to come first: it empties shownFile and the caption, which are set below, and makes the
    // new controller whose signal renderMedia gets.
    clear();
    shownFile = shown;
    root.draggable = true;
    caption.replaceChildren(el("span", { className: "cut", title: name }, name), createCopyButton(name));
    if (!shown.url) showSign();
    else if (shown.kind === "image") showPicture(shown.url, name);
    else {
      const options = { target: null, signal: ending.signal };
      const isShown = renderMedia({ url: shown.url, extension }, content, options);
      if (!isShown) content.append(createNoPreviewHint(extension));
    }
  }

  function showCover(address: string | null): void {
    clear();
    if (address) showPicture(address, "");
    else showSign();
  }

  function showPicture(address: string, name: string): void {
    // Images can be dragged by default in browsers; this is turned off so that the drag starts at
    // the figure, where the listener knows the file.
    const picture = el("img", { src: address, alt: name, draggable: false });
    // A failed picture may report its error after another file has taken its place. It is no
    // longer connected then and must not wipe out what is shown now.
    picture.addEventListener("error", () => picture.isConnected && showSign());
    content.append(picture);
  }

  /** Stands in the place of a picture. */
  function showSign(): void {
    content.replaceChildren(icon("tag", 28));
  }

  function clear(): void {
    // Aborts before replacing the controller, since the old signal can't be reached afterwards.
    ending.abort();
    ending = new AbortController();
    shownFile = undefined;
    root.draggable = false;
    content.replaceChildren();
    caption.replaceChildren();
  }
}
