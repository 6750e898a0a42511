// Builds a page whose 3D viewer is open, and reached as `viewer`. It belongs into the downloads folder of a library,
// as "viewer": tests and benchmarks then open it under the server's own address.
import { mergeConfig } from "vite";
import page from "../vite.config.ts";

const ENTRY = "/viewer-page.js";
const SCRIPT = `
  import { showMediaPreview } from "/src/preview/viewer/media-preview.ts";
  import { renderThumbnail } from "/src/preview/covers/thumb-renderer.ts";
  import * as viewer from "/src/preview/viewer/viewer.ts";
  import { connectViewer } from "/src/preview/viewer/viewer-app.ts";
  import { setupViewerDragOut } from "/src/preview/viewer/viewer-drag-out.ts";
  import { loadModelPreviewWithCover } from "/src/preview/viewer/viewer-cover.ts";
  import { standBy } from "/src/shell/app-context.ts";
  import { initLang } from "/src/shell/i18n.ts";
  import { initIcons } from "/src/shell/icons.ts";
  import { initPaneLayout } from "/src/shell/layout/panel-layout.ts";
  import { initTheme } from "/src/shell/theme.ts";

  const open = (url) => new Promise((done) =>
    viewer.loadModelPreview(url, () => done("loaded"), (error) => done(error.message)));
  window.viewer = { ...viewer, open, showMediaPreview, loadModelPreviewWithCover, renderThumbnail, connectViewer, standBy };
  viewer.initViewer(standBy, setupViewerDragOut);
  initPaneLayout();
  initLang();
  initTheme();
  initIcons();
  document.getElementById("app-body").classList.add("rp-open");`;

export default mergeConfig(page, {
  base: "/downloads/viewer/",
  logLevel: "error",
  plugins: [
    {
      name: "viewer-page",
      transformIndexHtml: {
        order: "pre",
        handler: (html) => html.replace(/(<script type="module" src=")[^"]*/, `$1${ENTRY}`),
      },
      resolveId: (id) => (id === ENTRY ? id : null),
      load: (id) => (id === ENTRY ? SCRIPT : null),
    },
  ],
});
