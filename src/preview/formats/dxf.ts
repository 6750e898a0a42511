/*
 * Has the server draw DXF files as SVG, shown in a frame.
 */
import type { ViewerHandler } from "../viewer/viewer-load.ts";
import { showSvgPreviewFrame } from "./svg-doc-preview.ts";

export const dxfViewerHandler: ViewerHandler = { exts: ["dxf"], load: showSvgPreviewFrame("/api/dxf-svg") };
