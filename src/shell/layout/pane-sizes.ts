import { readStored } from "../page-storage.ts";

// The three sizes that the user sets on the main screen, and what a window of a given size makes of them.

export type PaneName = "left" | "right" | "preview";

interface PaneSize {
  readonly storageKey: string;
  readonly initial: number;
  readonly min: number;
  readonly max: number;
}

/** Widths are pixels; the preview's height is its share of the detail panel's. */
export const paneSizes: Record<PaneName, PaneSize> = {
  left: { storageKey: "--left-w", initial: 220, min: 120, max: 380 },
  right: { storageKey: "--right-w", initial: 320, min: 260, max: 520 },
  preview: { storageKey: "qz-preview-ratio", initial: 0.56, min: 0.15, max: 0.85 },
};

/** A collapsed sidebar and a folded detail panel are strips of this width. */
const stripPx = 48;
/** What the library keeps between the two side panes. */
const libraryMinPx = 328;

interface PaneState {
  bodyPx: number;
  leftPx: number;
  rightPx: number;
  isDetailOpen: boolean;
  isDetailFolded: boolean;
  isSidebarCollapsed: boolean;
}

export function computePaneLayout(state: PaneState) {
  const { bodyPx, isDetailOpen, isDetailFolded } = state;
  const isOverlay = isDetailOpen && !isDetailFolded && bodyPx < 720;
  const isAutoCompact = bodyPx < (isDetailOpen && !isOverlay ? 980 : 600);

  const detailMinPx = isDetailOpen ? paneSizes.right.min : 0;
  const leftMaxPx = Math.min(paneSizes.left.max, bodyPx - libraryMinPx - detailMinPx);
  const leftPx =
    state.isSidebarCollapsed || isAutoCompact ? stripPx : clamp(state.leftPx, paneSizes.left.min, leftMaxPx);

  const rightMinPx = Math.min(paneSizes.right.min, bodyPx);
  const rightRoomPx = isOverlay ? bodyPx : bodyPx - leftPx - libraryMinPx;
  const rightPx = isDetailFolded
    ? stripPx
    : clamp(state.rightPx, rightMinPx, Math.min(paneSizes.right.max, rightRoomPx));

  return { isOverlay, isAutoCompact, leftPx, rightPx };
}

export function computePreviewHeight(detailBodyPx: number, share: number) {
  const isLow = detailBodyPx < 358;
  const minPx = 160;
  const maxPx = Math.max(minPx, detailBodyPx - 198);
  return { isLow, minPx, maxPx, heightPx: isLow ? minPx : clamp(detailBodyPx * share, minPx, maxPx) };
}

export function clampToPane(pane: PaneName, value: number): number {
  return clamp(value, paneSizes[pane].min, paneSizes[pane].max);
}

export function readStoredSize(pane: PaneName): number {
  const stored = readStored(paneSizes[pane].storageKey);
  const value = stored?.trim() ? Number(stored) : Number.NaN;
  return Number.isFinite(value) ? clampToPane(pane, value) : paneSizes[pane].initial;
}

/** Where both limits exclude each other, the lower one wins. */
function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(max, value));
}
