import { expect, test } from "vitest";
import { processorSeconds } from "../../testing/processor-time.ts";
import { jsonInReply } from "./json-in-reply.ts";

const replies = [
  ['Here: {"a": {"b": 1}}. Good?', '{"a": {"b": 1}}'],
  ["} nothing {", "} nothing {"],
  ["{ half", "{ half"],
  ["prose", "prose"],
] as const;
test.each(replies)("in %s the JSON is %s", (reply, json) => {
  expect(jsonInReply(reply, ["{", "}"])).toBe(json);
});

test("a reply of mere brackets is read as fast as any other", async () => {
  const reply = "{".repeat(200_000);
  expect(await processorSeconds(() => jsonInReply(reply, ["{", "}"]))).toBeLessThan(1);
});
