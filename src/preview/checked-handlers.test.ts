import { expect, test, vi } from "vitest";
import { dispatchThumbnailHandler } from "./covers/thumb-renderer.ts";
import { dispatchViewerHandler, viewerHandlerRegistry } from "./viewer/viewer-handlers.ts";
import type { ViewerLoadContext } from "./viewer/viewer-load.ts";

const context = { isCurrentGen: () => true, signal: new AbortController().signal } as ViewerLoadContext;

test("what isn't 3D is refused, and so is everything once a handler was put in another's place", () => {
  const refused = { accepted: false, error: "unregistered_preview_handler" };
  const onError = vi.fn();
  expect(dispatchViewerHandler("png", "/downloads/a.png", undefined, context, vi.fn(), onError)).toEqual(refused);

  const substitute = vi.fn();
  const changed = new Map(viewerHandlerRegistry).set("stl", { route: "mesh", handler: substitute });
  for (const extension of ["stl", "obj"]) {
    expect(dispatchViewerHandler(extension, "/x", undefined, context, vi.fn(), onError, changed)).toEqual(refused);
  }
  expect(substitute).not.toHaveBeenCalled();
  expect(onError).not.toHaveBeenCalled(); // the caller says it
  expect(dispatchThumbnailHandler("sldprt", "/downloads/a.sldprt").accepted).toBe(false);
});
