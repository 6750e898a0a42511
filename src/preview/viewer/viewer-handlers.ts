/*
 * Gathers the loaders of the 3D formats in one registry, by file extension, and starts the fitting
 * one for a preview. Registration runs once, on import, and a registry that doesn't pass its check
 * stops the import with an error. Afterwards a dispatch only looks up the extension and hands the
 * loader its arguments.
 */
import type { PreviewKind } from "../../../common/format-capabilities.ts";
import type { HandlerRegistry } from "../../shell/assets/format-registry.ts";
import { createCheckedHandlers } from "../checked-handlers.ts";
import { amfViewerHandler, cadViewerHandler } from "../formats/backend-cad.ts";
import { dxfViewerHandler } from "../formats/dxf.ts";
import { gcodeViewerHandler } from "../formats/gcode.ts";
import { meshViewerHandlers } from "../formats/generic-mesh.ts";
import { pltViewerHandler } from "../formats/plt.ts";
import { threeMfViewerHandler } from "../formats/threemf.ts";
import { unsupportedCadHintHandler } from "../formats/unsupported-cad-hint.ts";
import { usdViewerHandler } from "../formats/usd.ts";
import type { ViewerHandler, ViewerLoad, ViewerLoadContext } from "./viewer-load.ts";

/**
 * Has to stand above the registrations, which use it as soon as the module is evaluated.
 */
const handlers = createCheckedHandlers<ViewerLoad>("viewer");
export const viewerHandlerRegistry: HandlerRegistry<ViewerLoad> = handlers.registry;

for (const handler of meshViewerHandlers) registerViewerHandler("mesh", handler);
registerViewerHandler("usd", usdViewerHandler);
registerViewerHandler("three_mf", threeMfViewerHandler);
registerViewerHandler("backend_cad", amfViewerHandler);
registerViewerHandler("backend_cad", cadViewerHandler);
registerViewerHandler("toolpath", gcodeViewerHandler);
registerViewerHandler("vector", dxfViewerHandler);
registerViewerHandler("vector", pltViewerHandler);
registerViewerHandler("hint", unsupportedCadHintHandler);
// Can only be asked after the last registration; a new handler belongs above this line.
if (!handlers.isValid()) throw new Error("viewer_handler_registry_mismatch");

function registerViewerHandler(route: PreviewKind, { exts, load }: ViewerHandler): void {
  // One loader may serve several extensions, and each gets its own entry under the same route.
  for (const extension of exts) handlers.register(route, extension, load);
}

/** Lets the one that serves the extension start its preview. Formats that aren't 3D have none. */
export function dispatchViewerHandler(
  extension: string,
  url: string,
  archiveMatch: string | undefined,
  context: ViewerLoadContext,
  onLoaded: () => void,
  onError: (error: unknown) => void,
  registry = viewerHandlerRegistry,
): { accepted: boolean; error: string | null } {
  const load = handlers.find(extension, registry);
  // The caller learns this from the answer alone; neither `onLoaded` nor `onError` is called.
  if (!load) return { accepted: false, error: "unregistered_preview_handler" };
  // The loader returns nothing to wait for, so `accepted` means that it was started, not that the
  // model is shown. A later failure is told through `onError`.
  load(url, extension, archiveMatch, context, onLoaded, onError);
  return { accepted: true, error: null };
}
