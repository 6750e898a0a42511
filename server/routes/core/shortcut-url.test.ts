import { hostname } from "node:os";
import { expect, test } from "vitest";
import { serveRoutes } from "../../../testing/served-app.ts";
import { registerAppInfoRoute } from "./app-info.ts";
import { registerShortcutRoute } from "./shortcut-url.ts";

test("other computers get a file that opens the library", async () => {
  const address = await serveRoutes((app) => registerShortcutRoute(app, { PORT: 3456 }));
  const response = await fetch(`${address}/shortcut.url`);
  expect(response.headers.get("Content-Type")).toBe("application/octet-stream");
  expect(response.headers.get("Content-Disposition")).toBe("attachment; filename=Plivora.url");
  expect(await response.text()).toBe(`[InternetShortcut]\r\nURL=http://${hostname()}:3456\r\nIconIndex=0\r\n`);
});

test("the program tells its name and version", async () => {
  const address = await serveRoutes(registerAppInfoRoute);
  const info = await (await fetch(`${address}/api/app-info`)).json();
  expect(info).toEqual({ name: "Plivora", version: expect.stringMatching(/^\d+\.\d+\.\d+/) });
});
