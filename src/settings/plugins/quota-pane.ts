import { apiClient } from "../../shell/api.ts";
import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { fillPane } from "./fill-pane.ts";

/** What a plug-in has stored. It may be gone itself. */
interface StorageQuota {
  pluginId: string;
  items: number;
  bytes: number;
}

const KB = 1024;
const MB = KB * 1024;
const WARNING_PERCENT = 80;

/** Shows how much of its room each plug-in has used. */
export async function renderPluginQuotas(): Promise<void> {
  await fillPane("plugin-quota-content", async () => {
    const [{ quotas, maxBytes }, { plugins }] = await Promise.all([
      apiClient.get<{ quotas: StorageQuota[]; maxBytes: number }>("/api/plugin-storage-quota"),
      apiClient.get<{ plugins: { id: string; name: string }[] }>("/api/plugins"),
    ]);
    if (quotas.length === 0) return [el("p", { className: "hint" }, translate("settingsWindow.quota.empty"))];
    const names = new Map(plugins.map(({ id, name }) => [id, name]));
    return quotas.map((quota) => quotaRow(quota, maxBytes, names.get(quota.pluginId) ?? quota.pluginId));
  });
}

function quotaRow({ bytes, items }: StorageQuota, maxBytes: number, name: string): HTMLElement {
  const percent = Math.min(100, (bytes / maxBytes) * 100);
  const isNearlyFull = percent >= WARNING_PERCENT;
  const used = `${formatQuotaBytes(bytes)} / ${formatQuotaBytes(maxBytes)}`;
  const usage = `${used} · ${translate("settingsWindow.quota.itemsSuffix", items)}`;
  return el(
    "section",
    { className: "quota-row" },
    el(
      "div",
      { className: "row" },
      el("h3", { className: "cut", title: name }, name),
      el("span", { className: `num ${isNearlyFull ? "tone-warn" : "hint"}` }, usage),
    ),
    el("div", { className: isNearlyFull ? "bar warn" : "bar" }, el("i", { style: `width: ${percent}%` })),
  );
}

/** With one decimal, so that limit and use can be compared. */
function formatQuotaBytes(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}
