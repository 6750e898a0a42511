import { expect, test } from "vitest";
import { tasksFrom } from "../shared/task-api-stand-in.ts";
import { activate } from "./index.ts";

const inputPaths = ["/a.png"];
const style = { position: "bottom-right", opacity: 0.5, fontSize: 36, color: "#ffffff", logoScale: 18 };

test("a picture gets a text or a logo", async () => {
  const withLogo = await tasksFrom(activate, { images: "/a.png", text: " " }, { logoPath: "/logo.png" });
  const logo = { ...style, inputPaths, text: "", logoPath: "/logo.png" };
  expect(withLogo).toEqual([{ type: "image.watermark", payload: logo }]);

  const withText = await tasksFrom(activate, { text: "Mine" }, { images: "/a.png", opacity: "" });
  const text = { ...style, opacity: 0, inputPaths, text: "Mine", logoPath: "" };
  expect(withText).toEqual([{ type: "image.watermark", payload: text }]);
});
