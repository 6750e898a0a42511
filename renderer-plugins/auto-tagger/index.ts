/*
 * Gives assets tags for the keywords in their names, in two ways that share the rules read at the
 * start. A new asset goes from the event to the tagger, which gathers several and hands their ids
 * back to `addTags` rule by rule. The command searches for up to 200 assets instead and writes the
 * whole tag list of those that gain something. The function that `activate` returns takes all of
 * this down and waits for the last batch.
 */
import { createNewAssetTagger } from "./new-asset-tagger.ts";
import { applyRules, DEFAULT_RULES, type TagRule } from "./tag-rules.ts";

interface Asset {
  id: string;
  name: string;
  tags?: string[];
}

/** What this plug-in uses of the program. */
export interface TaggerApi {
  models: {
    search(options: { limit: number }): Promise<{ models: Asset[] }>;
    update(id: string, changes: { tags: string[]; formerTags?: string[] }): Promise<unknown>;
  };
  events: {
    subscribe(type: string, callback: (event: { payload?: { id?: string; name?: string } | null }) => void): () => void;
  };
  storage: { get(key: string): Promise<unknown> };
  ui: {
    addCommand(command: { id: string; label: string; handler: () => unknown }): { label: string } | undefined;
    removeCommand(id: string): void;
    notify(message: string, type: string): void;
  };
  i18n: { t(key: string, ...values: unknown[]): string; onLangChanged(callback: () => void): () => void };
  _hostRequest(path: string, options: { method: string; body: string }): Promise<unknown>;
}

const RETAGGED_ASSETS = 200;

/** Tags new assets by their names; a command does the same with the newest ones that are there already. */
export async function activate(api: TaggerApi): Promise<() => Promise<void>> {
  const { t, onLangChanged } = api.i18n;
  const rules = await readRules(api);
  const newAssets = createNewAssetTagger(rules, addTags);
  const stopListening = api.events.subscribe("model.created", ({ payload }) => {
    if (payload?.id) newAssets.add(payload.id, payload.name ?? "");
  });
  const label = () => t("autoTagger.retagAllCmdLabel");
  const command = api.ui.addCommand({ id: "retag-all", label: label(), handler: retagAll });
  // The label is a plain text made once, so a change of language has to write it anew into the
  // command that the program gave back.
  const stopTranslating = onLangChanged(() => {
    if (command) command.label = label();
  });

  return async () => {
    // Has to come before `finish`: an asset that arrived afterwards would start a new timer, which
    // nobody waits for.
    stopListening();
    stopTranslating();
    api.ui.removeCommand("retag-all");
    await newAssets.finish();
  };

  /** Leaves the other tags as they are, whoever changes them meanwhile. */
  function addTags(ids: string[], tags: readonly string[]): Promise<unknown> {
    // One request serves a whole batch: 3000 new assets whose names call for two rules take two
    // requests, not 3000.
    const body = JSON.stringify({ action: "edit", ids, addTags: tags });
    return api._hostRequest("/api/batch", { method: "POST", body });
  }

  async function retagAll(): Promise<void> {
    const { models } = await api.models.search({ limit: RETAGGED_ASSETS });
    let updatedCount = 0;
    for (const asset of models) {
      const tags = applyRules(rules, asset);
      // `applyRules` keeps the present tags and puts new ones behind them, so an equal length
      // means that nothing was added. "Fox lamp" with one tag of its own comes back with two and
      // is updated; run again, it has two and is skipped.
      if (tags.length === (asset.tags?.length ?? 0)) continue;
      await api.models.update(asset.id, { tags, formerTags: asset.tags }); // others may tag it meanwhile
      updatedCount++;
    }
    api.ui.notify(t("autoTagger.retaggedToast", updatedCount), "success");
  }
}

export function deactivate(): void {
  console.log("[AutoTagger] Deactivated");
}

/** The user's own rules take the place of all others. */
async function readRules(api: TaggerApi): Promise<readonly TagRule[]> {
  const stored = await api.storage.get("rules").catch(() => undefined);
  // An empty list counts as the user's own too, and then nothing is tagged. A failed read ends
  // with the default rules.
  return Array.isArray(stored) ? stored : DEFAULT_RULES;
}
