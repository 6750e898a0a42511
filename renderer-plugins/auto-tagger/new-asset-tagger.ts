import { isCalledFor, type TagRule } from "./tag-rules.ts";

type AddTags = (assetIds: string[], tags: readonly string[]) => Promise<unknown>;

/** An import brings thousands of assets, and a plug-in may ask the server only a few times a second. */
const GATHERING_MS = 4000;

/** Tags new assets by their names, those of some seconds together. */
export function createNewAssetTagger(rules: readonly TagRule[], addTags: AddTags) {
  const names = new Map<string, string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let work = Promise.resolve();
  return { add, finish };

  function add(assetId: string, name: string): void {
    names.set(assetId, name);
    timer ??= setTimeout(finish, GATHERING_MS);
  }

  /** Tags at once what has been gathered. */
  function finish(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    const assets = [...names];
    names.clear();
    work = work.then(() => tagAll(assets));
    return work;
  }

  /** One rule after the other, so that the tags stand in the order of the rules. */
  async function tagAll(assets: readonly [id: string, name: string][]): Promise<void> {
    for (const rule of rules) {
      try {
        const assetIds = assets.filter(([, name]) => isCalledFor(rule, name)).map(([id]) => id);
        if (assetIds.length === 0) continue;
        await addTags(assetIds, rule.tags);
        console.log(`[AutoTagger] Tagged ${assetIds.length} new models:`, rule.tags);
      } catch (error) {
        console.error("[AutoTagger] Failed to tag model:", (error as Error).message); // the other rules still count
      }
    }
  }
}
