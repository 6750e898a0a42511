import { byId } from "../../shell/element.ts";

/** Says in a line of the page how something goes. A text with a time leaves by itself, the others stay. */
export function createMessageLine(id: string) {
  let clearing: ReturnType<typeof setTimeout> | undefined;
  return function say(text: string, tone: "plain" | "quiet" | "ok" | "danger" = "plain", shownForMs = 0): void {
    clearTimeout(clearing);
    const line = byId(id);
    if (!line) return;
    line.textContent = text;
    line.className = `tone-${tone}`;
    if (shownForMs) clearing = setTimeout(say, shownForMs, "");
  };
}
