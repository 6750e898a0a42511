import { vi } from "vitest";
import page from "../../index.html?raw";
import { standBy } from "../shell/app-context.ts";
import { StandInEventSource } from "../shell/events/event-stream-stand-in.ts";
import { initImportMenu } from "./history/import-menu.ts";
import { initImportUI } from "./import-ui.ts";
import { initModal } from "./modal.ts";

type Answer = object | (() => Promise<object> | object);

/**
 * For tests: the page document with its import dialog, and a server that answers by "POST /path". A path without an
 * answer is a 404, and a thrown TypeError a lost connection.
 */
export function openImportPage(answers: Record<string, Answer> = {}) {
  const requests: { route: string; body: Record<string, unknown> }[] = [];
  vi.stubGlobal("EventSource", StandInEventSource);
  vi.stubGlobal("fetch", async (path: string, { method = "GET", body }: RequestInit = {}) => {
    const route = `${method} ${path}`;
    const answer = answers[route];
    requests.push({ route, body: JSON.parse(String(body ?? "{}")) });
    if (!answer) return Response.json({ error: "Not found" }, { status: 404 });
    return Response.json(typeof answer === "function" ? await answer() : answer);
  });
  document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
  const fetchModels = vi.fn(async () => {});
  initModal({ ...standBy, fetchModels });
  initImportMenu();
  initImportUI(standBy);
  return { fetchModels, sentTo };

  /** The bodies that a route was sent. */
  function sentTo(route: string) {
    return requests.filter((request) => request.route === route).map(({ body }) => body);
  }
}

export function textOf(id: string): string {
  return document.getElementById(id)?.textContent?.trim() ?? "";
}

export function isOpen(id: string): boolean {
  return document.getElementById(id)?.classList.contains("open") ?? false;
}

export function press(id: string): void {
  document.getElementById(id)!.click();
}
