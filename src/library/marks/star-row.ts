import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";

const RATINGS = [1, 2, 3, 4, 5] as const;
const STAR_PX = 20;

/** The five stars of a rating. A click only reports its star; `show` lights them. */
export function createStarRow(onChosen: (rating: number) => void) {
  const stars = RATINGS.map((rating) => {
    const title = translate("detail.ratingStarTitle", rating);
    const star = el("button", { type: "button", title, "data-rating": rating }, icon("star", STAR_PX));
    star.addEventListener("click", () => onChosen(rating));
    return star;
  });
  return { stars, show };

  function show(chosen: number | null): void {
    for (const [index, star] of stars.entries()) {
      star.classList.toggle("on", RATINGS[index]! <= (chosen ?? 0));
      star.setAttribute("aria-pressed", String(RATINGS[index] === chosen));
    }
  }
}
