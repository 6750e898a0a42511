import type { Browser, Page } from "playwright-core";
import { isPageHeader, PAGE_HEADERS } from "../desktop/web-boundary.ts";

export interface DesktopWindowOptions {
  width?: number;
  height?: number;
  language?: "en" | "zh";
  theme?: "dark" | "light";
  /** False shows the notice that a newcomer sees first. */
  isPrivacyAccepted?: boolean;
}

/**
 * Opens the page as the desktop's main window would, under its headers. `problems` fills with everything that the
 * browser complains about: errors on the console, uncaught ones, and what the headers refuse.
 */
export async function openDesktopWindow(browser: Browser, address: string, options: DesktopWindowOptions = {}) {
  const { width = 1440, height = 900, language = "en", theme = "dark", isPrivacyAccepted = true } = options;
  const context = await browser.newContext({ viewport: { width, height }, locale: language });
  const page = await context.newPage();
  const problems = collectProblems(page);
  const stored = { "qv-lang": language, "qv-theme": theme };
  await page.addInitScript(
    (entries) => {
      if (window !== window.top) return; // the drawings in frames of their own may store nothing
      for (const [key, text] of Object.entries(entries))
        if (!localStorage.getItem(key)) localStorage.setItem(key, text);
    },
    isPrivacyAccepted ? { ...stored, "plivora.privacy-notice.v1": "accepted" } : stored,
  );
  await replaceHeaders(page, address);
  await page.goto(address);
  return { page, problems };
}

/** The page finds out by asking whether the server has a thumbnail of a file, and the browser reports each it lacks. */
const MISSING_THUMBNAIL = /404 .*(_ft_[0-9a-f]+\.jpg|\/api\/3mf-thumb)/;

function collectProblems(page: Page): string[] {
  const problems: string[] = [];
  page.on("console", (message) => {
    const problem = `${message.text()} (${message.location().url})`;
    if (message.type() === "error" && !MISSING_THUMBNAIL.test(problem)) problems.push(problem);
  });
  page.on("pageerror", (error) => problems.push(String(error.stack ?? error)));
  return problems;
}

/**
 * The browser reads the policy of a document or worker before its headers can be changed on the way, so these are
 * answered anew with their own bodies. Everything else, the event stream too, passes with other headers.
 */
const ANSWERED_ANEW = new Set(["Document", "Script", "Other"]);

async function replaceHeaders(page: Page, address: string): Promise<void> {
  const session = await page.context().newCDPSession(page);
  session.on("Fetch.requestPaused", (paused) => {
    replaceAnswer(paused).catch(() => {}); // the page has gone meanwhile
  });
  await session.send("Fetch.enable", { patterns: [{ urlPattern: `${address}/*`, requestStage: "Response" }] });

  async function replaceAnswer({ requestId, resourceType, responseStatusCode, responseHeaders = [] }: PausedRequest) {
    if (!responseStatusCode) return session.send("Fetch.continueRequest", { requestId }); // it failed, and may fail
    const kept = responseHeaders.filter(({ name }) => !isPageHeader(name));
    const added = Object.entries(PAGE_HEADERS).map(([name, value]) => ({
      name,
      // A worker's requests lack the window's credential, so the desktop's server refuses them: here its policy does.
      value: resourceType === "Other" ? value.replace("connect-src 'self'", "connect-src 'none'") : value,
    }));
    const answer = { requestId, responseCode: responseStatusCode, responseHeaders: [...kept, ...added] };
    if (responseStatusCode !== 200 || !ANSWERED_ANEW.has(resourceType)) {
      return session.send("Fetch.continueResponse", answer);
    }
    const { body, base64Encoded } = await session.send("Fetch.getResponseBody", { requestId });
    const base64 = base64Encoded ? body : Buffer.from(body).toString("base64");
    return session.send("Fetch.fulfillRequest", { ...answer, body: base64 });
  }
}

interface PausedRequest {
  requestId: string;
  resourceType: string;
  responseStatusCode?: number;
  responseHeaders?: { name: string; value: string }[];
}
