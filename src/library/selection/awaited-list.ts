import type { AppContext } from "../../shell/app-context.ts";
import { currentQuestion, isListCurrent } from "../listing/fetch.ts";
import { isSearchUnderWay, searchNow } from "../search/search.ts";

/** False while the list still shows what was asked for before: another search, view or filter. */
export function isListThere(): boolean {
  return !isSearchUnderWay() && isListCurrent();
}

/** Waits for the list that is asked for now. False when it can't be had, or when by then another one is asked for. */
export async function waitForList({ fetchModels }: Pick<AppContext, "fetchModels">): Promise<boolean> {
  const question = currentQuestion();
  if (isSearchUnderWay()) await searchNow();
  if (!isListThere()) await fetchModels(1);
  return isListThere() && question === currentQuestion();
}
