import { expect, test } from "vitest";
import { ignoreSecondClicks } from "./double-click.ts";

const targets = {
  "a button": { html: "<button><i></i></button>", heard: [1, 3] },
  "a button that goes on step by step": { html: "<button data-repeated><i></i></button>", heard: [1, 2, 3] },
  "the backdrop of a dialog": { html: '<div class="overlay"><i></i></div>', heard: [1, 3] },
  "anything else": { html: "<div><i></i></div>", heard: [1, 2, 3] },
};
ignoreSecondClicks();
for (const [name, { html, heard }] of Object.entries(targets)) {
  test(`of three quick clicks on ${name}, ${heard.length} are heard`, () => {
    const clicks: number[] = [];
    document.body.innerHTML = html;
    document.body.firstElementChild!.addEventListener("click", (event) => clicks.push((event as MouseEvent).detail));
    for (const detail of [1, 2, 3]) {
      document.querySelector("i")!.dispatchEvent(new MouseEvent("click", { bubbles: true, detail }));
    }
    expect(clicks).toEqual(heard);
  });
}
