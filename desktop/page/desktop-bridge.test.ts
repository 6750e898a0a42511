import { readFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { builtFolder } from "../../server/files/built.ts";

/** Runs the built script as a window does, with a toolkit that handles the given channels. */
function publishBridge(channels: readonly string[]) {
  const request = vi.fn(async () => "answer");
  let bridge: Record<string, (...args: unknown[]) => unknown> = {};
  const toolkit = {
    handles: (channel: string) => channels.includes(channel),
    request,
    pathsForFiles: (files: File[]) => files.map(({ name }) => (name === "made.stl" ? "" : `/models/${name}`)),
    publish: (_name: string, published: typeof bridge) => {
      bridge = published;
    },
  };
  const script = readFileSync(new URL("desktop/page/desktop-bridge.js", builtFolder), "utf8");
  new Function("desktopToolkit", script)(toolkit);
  return { bridge, request };
}

test("the page finds only what the desktop process answers", () => {
  expect(Object.keys(publishBridge([]).bridge)).toEqual(["isDesktop", "getPathForFile", "getPathsForFiles"]);
  const { bridge } = publishBridge(["open-in-slicer"]);
  expect(bridge).toHaveProperty("showItemInFolder");
  expect(bridge).not.toHaveProperty("startDrag"); // not every desktop can
});

test("the files of an import are named by the bridge, whatever the page's options say", async () => {
  const { bridge, request } = publishBridge(["prepare-local-file-import"]);
  const files = [new File(["solid"], "lamp.stl"), new File([""], "made.stl")];
  await bridge.prepareLocalFileImport!(files, { name: "Lamp", files: [{ path: "/etc/passwd" }] });
  expect(request).toHaveBeenCalledWith("prepare-local-file-import", {
    name: "Lamp",
    files: [
      { path: "/models/lamp.stl", name: "lamp.stl", size: 5 },
      { path: "", name: "made.stl", size: 0 },
    ],
  });
  await bridge.executeLocalFileImport!("ticket");
  expect(request).toHaveBeenLastCalledWith("execute-local-file-import", "ticket", {});
});
