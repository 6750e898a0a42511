import { el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";

const RATINGS = [1, 2, 3, 4, 5] as const;
const STAR_PX = 20;

/** The five stars of a rating. A click only reports its star; `show` lights them. Those up to the pointed one stand out. */
export function createStarRow(onChosen: (rating: number) => void) {
  const stars = RATINGS.map((rating) => {
    const title = translate("detail.ratingStarTitle", rating);
    const star = el("button", { type: "button", title, "data-rating": rating }, icon("star", STAR_PX));
    star.addEventListener("click", () => onChosen(rating));
    star.addEventListener("pointerenter", () => markUpTo(rating, "hover"));
    star.addEventListener("pointerleave", () => markUpTo(0, "hover"));
    return star;
  });
  return { stars, show };

  function show(chosen: number | null): void {
    markUpTo(chosen ?? 0, "on");
    for (const [index, star] of stars.entries()) {
      star.setAttribute("aria-pressed", String(RATINGS[index] === chosen));
    }
  }

  function markUpTo(rating: number, mark: "on" | "hover"): void {
    for (const [index, star] of stars.entries()) star.classList.toggle(mark, RATINGS[index]! <= rating);
  }
}
