import type { Page } from "playwright-core";

/** Waits until the page has told this. Notices soon fade, and a busy machine may look only then: their text stays. */
export function untilTold(page: Page, text: string): Promise<void> {
  return page.locator("#app-toast", { hasText: text }).waitFor({ state: "attached" });
}
