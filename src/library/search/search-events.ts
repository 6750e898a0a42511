import { apiClient } from "../../shell/api.ts";
import type { AppContext } from "../../shell/app-context.ts";
import type { Collection } from "../../shell/assets/library-records.ts";
import { type ServerEvent, subscribeEvents } from "../../shell/events/sse-bus.ts";
import { translate } from "../../shell/i18n.ts";
import { libraryStore } from "../../shell/store.ts";
import { showToast } from "../../shell/toast.ts";

const TOOL_NOTICE_MS = 3000;
const INDEX_NOTICE_MS = 4000;

type Context = Pick<AppContext, "setCollections" | "renderSidebar">;

/** Tells what assistants and the search index have done, and shows at once how the collections have changed. */
export function bindSearchEvents(app: Context): void {
  subscribeEvents((event) => {
    const { type } = event;
    if (type.startsWith("collection.")) void refreshCollections(app);
    // The page itself uses tools, too: what the user has done with them is told in its place.
    if (type === "agent.tool_called" && event.actorType !== "user") reportTool(event);
    if (type === "job.embed_done") showToast(translate("search.vectorIndexUpdated"), "success", INDEX_NOTICE_MS);
  });
}

async function refreshCollections({ setCollections, renderSidebar }: Context): Promise<void> {
  try {
    setCollections(await apiClient.get<Collection[]>("/api/collections"));
    renderSidebar();
  } catch {
    // The library is about to be read again, and they with it.
  }
}

function reportTool({ payload, ts }: ServerEvent): void {
  if (!payload.toolName) return;
  const label = `Agent: ${payload.toolName}`;
  showToast(label, "info", TOOL_NOTICE_MS);
  const startedAt = Date.parse(ts) || Date.now();
  libraryStore.addActivity({ id: String(ts ?? startedAt), type: "agent", label, status: "done", startedAt });
}
