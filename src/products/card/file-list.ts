/*
 * Builds the list of what a product holds besides pictures. Own files, linked assets and the
 * source address are each turned into a plain FileRow first, and createRow alone makes elements of
 * them, so the presence of onOpen and onDrag decides what a row can do. The list element is made
 * once, and show replaces its whole content on each call. What happens on opening is left to the
 * two callbacks of the caller.
 */
import { fileDisplayName, fileExtension, isLocalFile } from "../../detail/asset-files.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { formatBytes } from "../../shell/display-values.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import type { Product, ProductFile } from "../product.ts";
import { createCopyButton } from "./copy-button.ts";
import { dragProductFile } from "./file-drag.ts";
import { describeLinkedAsset } from "./linked-asset-texts.ts";
import { shortLinkText } from "./web-address.ts";

interface FileRow {
  /** A few letters that say what it is. */
  badge: string;
  name: string;
  facts: string;
  /**
   * What the copy button copies and the tooltip shows; createRow falls back to the name.
   */
  copyText?: string;
  /** Without it, the row only tells. */
  onOpen?: () => void;
  onDrag?: (event: DragEvent) => void;
}

interface FileListOptions {
  onPreview: (file: ProductFile) => void;
  onOpenAsset: (asset: Asset) => void;
}

/** Everything of a product that is no picture: its own files, the assets that belong to it, and where it came from. */
export function createFileList({ onPreview, onOpenAsset }: FileListOptions) {
  const list = el("div", { id: "_qv-linked-content" });
  const root = el("section", {}, el("h3", { className: "sec-label" }, translate("productPreview.listLabel")), list);
  return { root, show };

  function show(product: Product): void {
    const { asset, linkedAssets, files, record } = product;
    // Own files are told apart by the identity of their asset object, since linked assets get one
    // row per asset instead of one per file.
    const rows = [
      ...files.filter((file) => file.asset === asset && file.kind !== "image").map(ownFileRow),
      ...linkedAssets.filter(({ assetType }) => assetType !== "image").map(linkedAssetRow),
      ...(record.sourceUrl ? [sourceRow(record.sourceUrl)] : []),
    ];
    // The note needs both lists to be empty: a product with nothing but pictures has no rows here,
    // yet gets an empty list and no note.
    const isBare = rows.length === 0 && files.length === 0;
    const note = el("p", { className: "hint" }, translate("productPreview.noLinkedAssets"));
    list.replaceChildren(...(isBare ? [note] : rows.map(createRow)));
  }

  // Only videos and documents get onOpen. A file of another kind, such as a 3D model, stays plain
  // text but can still be dragged.
  function ownFileRow(file: ProductFile): FileRow {
    return {
      badge: fileExtension(file.file).toUpperCase(),
      name: fileDisplayName(file.file),
      facts: formatBytes(file.file.size),
      onOpen: file.kind === "video" || file.kind === "document" ? () => onPreview(file) : undefined,
      onDrag: (event) => dragProductFile(event, file),
    };
  }

  // The asset can be opened in any case, but dragging needs a file that isLocalFile accepts;
  // without one onDrag is undefined and createRow makes the row undraggable.
  function linkedAssetRow(asset: Asset): FileRow {
    const file = asset.files?.find(isLocalFile);
    return {
      ...describeLinkedAsset(asset),
      onOpen: () => onOpenAsset(asset),
      onDrag: file && ((event) => dragProductFile(event, { asset, file })),
    };
  }
}

/**
 * The shortened address is for reading only; copyText carries the full one to the tooltip and the
 * copy button.
 */
function sourceRow(address: string): FileRow {
  const facts = translate("productPreview.sourceLink");
  return { badge: "URL", name: shortLinkText(address), facts, copyText: address };
}

function createRow({ badge, name, facts, copyText = name, onOpen, onDrag }: FileRow): HTMLElement {
  const look = { className: "cut", title: copyText };
  const title = onOpen ? el("button", { ...look, type: "button" }, name) : el("span", look, name);
  if (onOpen) title.addEventListener("click", onOpen);
  const row = el(
    "div",
    { className: "file-row", draggable: Boolean(onDrag) },
    el("span", { className: "file-badge" }, badge),
    title,
    el("span", { className: "meta num" }, facts),
    createCopyButton(copyText, name),
  );
  if (onDrag) row.addEventListener("dragstart", onDrag);
  return row;
}
