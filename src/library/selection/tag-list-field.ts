import { readTags } from "../../shell/assets/typed-tags.ts";
import { byId, el } from "../../shell/element.ts";
import { icon } from "../../shell/icon-element.ts";

/** A field whose texts become tags on Enter, with the chips of those that it has taken in. */
export function createTagListField(ids: { input: string; chips: string }, chipClass: string) {
  let tags: string[] = [];
  byId(ids.input)?.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    takeIn();
  });
  return { getTags: () => [...tags], takeIn, clear };

  function takeIn(): void {
    const input = byId<HTMLInputElement>(ids.input);
    const typed = readTags(input?.value ?? "");
    if (input) input.value = "";
    show([...new Set([...tags, ...typed])]);
  }

  function clear(): void {
    const input = byId<HTMLInputElement>(ids.input);
    if (input) input.value = "";
    show([]);
  }

  function show(next: string[]): void {
    tags = next;
    byId(ids.chips)?.replaceChildren(...tags.map(createChip));
  }

  function createChip(tag: string): HTMLElement {
    const chip = el(
      "button",
      { type: "button", className: `chip ${chipClass}`, title: tag },
      el("span", { dir: "auto" }, tag),
      icon("x", 14),
    );
    chip.addEventListener("click", () => {
      show(tags.filter((kept) => kept !== tag));
      byId(ids.input)?.focus(); // the chip that had it has gone
    });
    return chip;
  }
}
