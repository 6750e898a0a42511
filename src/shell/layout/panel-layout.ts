import { byId } from "../element.ts";
import { readStored, removeStored, writeStored } from "../page-storage.ts";
import { bindPaneHandle, type PaneBorder } from "./pane-handle.ts";
import {
  clampToPane,
  computePaneLayout,
  computePreviewHeight,
  type PaneName,
  paneSizes,
  readStoredSize,
} from "./pane-sizes.ts";

/** Lays out sidebar, library and detail panel, keeps them fitting the window, and lets the user move their borders. */
export function initPaneLayout(): void {
  const panes = findPanes();
  if (!panes || panes.body.dataset.paneLayout) return;
  const { body, sidebar, rightPanel, detailView, detailBody, viewerPanel } = panes;
  body.dataset.paneLayout = "on";
  initSidebarCollapse(body);

  const values = { left: readStoredSize("left"), right: readStoredSize("right"), preview: readStoredSize("preview") };
  const handles = { left: byId("dh-left"), right: byId("dh-right"), preview: byId("dh-preview") };
  let isFramePending = false;
  let isOwnResize = false;
  let lastApplied = "";

  if (handles.left) bindPaneHandle(handles.left, sideBorder("left", sidebar, 1));
  if (handles.right) bindPaneHandle(handles.right, sideBorder("right", rightPanel, -1));
  if (handles.preview) bindPaneHandle(handles.preview, previewBorder());

  window.addEventListener("resize", () => {
    if (!isOwnResize) applySoon();
  });
  new ResizeObserver(applySoon).observe(detailBody);
  const classes = new MutationObserver(applySoon);
  for (const element of [body, rightPanel, detailView]) {
    classes.observe(element, { attributes: true, attributeFilter: ["class"] });
  }
  apply();

  function applySoon(): void {
    if (isFramePending) return;
    isFramePending = true;
    requestAnimationFrame(() => {
      isFramePending = false;
      apply();
    });
  }

  function apply(): void {
    const bodyPx = body.clientWidth;
    const layout = computePaneLayout({
      bodyPx,
      leftPx: values.left,
      rightPx: values.right,
      isDetailOpen: body.classList.contains("rp-open"),
      isDetailFolded: body.classList.contains("rp-collapsed"),
      isSidebarCollapsed: body.classList.contains("sb-collapsed"),
    });
    body.classList.toggle("layout-auto-compact", layout.isAutoCompact);
    body.classList.toggle("layout-overlay", layout.isOverlay);
    document.documentElement.style.setProperty("--left-w", `${layout.leftPx}px`);
    document.documentElement.style.setProperty("--right-w", `${layout.rightPx}px`);

    const preview = computePreviewHeight(detailBody.clientHeight, values.preview);
    detailBody.classList.toggle("layout-short", preview.isLow);
    detailBody.style.setProperty("--preview-height", `${preview.heightPx}px`);

    const { left, right } = paneSizes;
    publish(handles.left, left.min, left.max, layout.leftPx);
    publish(handles.right, Math.min(right.min, bodyPx), Math.min(right.max, bodyPx), layout.rightPx);
    publish(handles.preview, preview.minPx, preview.maxPx, preview.heightPx);

    const { clientWidth, clientHeight } = rightPanel;
    announce([layout.leftPx, layout.rightPx, layout.isOverlay, preview.heightPx, clientHeight, clientWidth].join());
  }

  /** The 3D view and others measure themselves when the window says that it was resized. */
  function announce(applied: string): void {
    if (applied === lastApplied) return;
    lastApplied = applied;
    isOwnResize = true;
    window.dispatchEvent(new Event("resize"));
    isOwnResize = false;
  }

  function sideBorder(pane: "left" | "right", element: HTMLElement, growth: 1 | -1): PaneBorder {
    return {
      ...border(pane),
      axis: "x",
      growth,
      sizePx: () => element.offsetWidth,
      limitsPx: () => ({ minPx: paneSizes[pane].min, maxPx: paneSizes[pane].max }),
      valueOfSize: (sizePx) => clampToPane(pane, sizePx),
    };
  }

  function previewBorder(): PaneBorder {
    const limitsPx = () => computePreviewHeight(detailBody.clientHeight, values.preview);
    return {
      ...border("preview"),
      axis: "y",
      growth: 1,
      sizePx: () => viewerPanel.offsetHeight,
      limitsPx,
      valueOfSize(sizePx) {
        const { minPx, maxPx } = limitsPx();
        const heightPx = Math.max(minPx, Math.min(maxPx, sizePx));
        return clampToPane("preview", heightPx / Math.max(1, detailBody.clientHeight));
      },
    };
  }

  function border(pane: PaneName) {
    const { storageKey, initial } = paneSizes[pane];
    return {
      value: () => values[pane],
      setValue,
      save: () => writeStored(storageKey, String(values[pane])),
      reset() {
        setValue(initial);
        removeStored(storageKey);
      },
      onDrag: (isDragging: boolean) => body.classList.toggle("layout-dragging", isDragging),
    };

    function setValue(value: number): void {
      values[pane] = value;
      applySoon();
    }
  }
}

/** The sidebar's button: icons only, or with names. */
function toggleSidebarCollapsed(): void {
  const isCollapsed = byId("app-body")?.classList.toggle("sb-collapsed") ?? false;
  showCollapsed(isCollapsed);
  writeStored("sb-collapsed", isCollapsed ? "1" : "0");
}

function initSidebarCollapse(body: HTMLElement): void {
  const isCollapsed = readStored("sb-collapsed") === "1";
  body.classList.toggle("sb-collapsed", isCollapsed);
  showCollapsed(isCollapsed);
  byId("sb-collapse-btn")?.addEventListener("click", toggleSidebarCollapsed);
}

function showCollapsed(isCollapsed: boolean): void {
  byId("sb-collapse-btn")?.setAttribute("aria-expanded", String(!isCollapsed));
}

function publish(handle: HTMLElement | null, min: number, max: number, now: number): void {
  handle?.setAttribute("aria-valuemin", String(Math.round(min)));
  handle?.setAttribute("aria-valuemax", String(Math.round(max)));
  handle?.setAttribute("aria-valuenow", String(Math.round(now)));
}

function findPanes() {
  const body = byId("app-body");
  const sidebar = byId("sidebar");
  const rightPanel = byId("right-panel");
  const detailView = byId("detail-view");
  const detailBody = byId("detail-body");
  const viewerPanel = byId("viewer-panel");
  if (!body || !sidebar || !rightPanel || !detailView || !detailBody || !viewerPanel) return null;
  return { body, sidebar, rightPanel, detailView, detailBody, viewerPanel };
}
