/*
 * Has the server draw PLT files as SVG, shown in a frame.
 */
import type { ViewerHandler } from "../viewer/viewer-load.ts";
import { showSvgPreviewFrame } from "./svg-doc-preview.ts";

export const pltViewerHandler: ViewerHandler = { exts: ["plt"], load: showSvgPreviewFrame("/api/plt-svg") };
