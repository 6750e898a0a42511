import { expect, test } from "vitest";
import { tasksFrom } from "../shared/task-api-stand-in.ts";
import { activate } from "./index.ts";

test("a product needs a title", async () => {
  const payload = {
    title: "Vase",
    details: "Red",
    marketplace: "Amazon",
    language: "English",
    outputs: ["title", "sellingPoints", "description", "keywords"],
  };
  const tasks = await tasksFrom(activate, { title: " ", details: "Red" }, { title: " Vase " });
  expect(tasks).toEqual([{ type: "commerce.seo", payload }]);
});
