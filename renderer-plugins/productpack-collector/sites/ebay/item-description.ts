import { cleanText, elements, getMetaContent, without } from "../../text/markup.ts";
import { firstMarkedText, type Mark } from "./marked-texts.ts";

const LONGEST_DESCRIPTION = 4000;

const DESCRIPTION_MARKS: readonly Mark[] = [
  ["id", "ProductDetails"],
  ["id", "viTabs_0_pd"],
  ["data-testid", "x-item-description"],
];

/** What sellers' tools put around a description: links to other items. */
const AROUND_DESCRIPTION = /pa_t_cp|pa_b_cp|tongtool-related/i;

/** The seller's words, from their own page when it was read, else what the item's page tells of them. */
export function readDescription(descriptionPage: string, itemPage: string): string {
  return cleanDescription(descriptionPage) || getInlineDescription(itemPage);
}

function cleanDescription(page: string): string {
  const body = without(page, elements(page, ["head"]));
  const around = elements(body, [], { accepts: (openingTag) => AROUND_DESCRIPTION.test(openingTag) });
  return cleanText(without(body, around)).slice(0, LONGEST_DESCRIPTION);
}

function getInlineDescription(itemPage: string): string {
  const text =
    firstMarkedText(itemPage, DESCRIPTION_MARKS) || getMetaContent(itemPage, ["description", "og:description"]);
  return text.slice(0, LONGEST_DESCRIPTION);
}
