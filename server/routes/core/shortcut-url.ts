import { hostname } from "node:os";
import type { Express } from "express";
import type { RouteContext } from "../../route-context.ts";

/** A file that opens the library from the desktop of another computer in the network. */
export function registerShortcutRoute(app: Express, { PORT }: Pick<RouteContext, "PORT">): void {
  app.get("/shortcut.url", (_req, res) => {
    const lines = ["[InternetShortcut]", `URL=http://${hostname()}:${PORT}`, "IconIndex=0", ""];
    res.attachment("Plivora.url");
    res.setHeader("Content-Type", "application/octet-stream");
    res.end(lines.join("\r\n"));
  });
}
