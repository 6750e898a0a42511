import { type AppContext, standBy } from "../../shell/app-context.ts";

type ViewerApp = Pick<AppContext, "getModels" | "getCurrentModelId" | "fetchModels" | "reopenDetail">;

/** The rest of the page, as the previews see it. */
export let viewerApp: ViewerApp = standBy;

export function connectViewer(app: ViewerApp): void {
  viewerApp = app;
}
