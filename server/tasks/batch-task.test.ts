import { expect, test } from "vitest";
import { type JobRow, normalizeBatchTaskRequest, taskProgressForStatus, toPublicBatchTask } from "./batch-task.ts";

test("a request is tidied up and gets its defaults", () => {
  expect(
    normalizeBatchTaskRequest({ type: " Image.watermark ", priority: "5", modelId: ` ${"m".repeat(200)}` }),
  ).toEqual({
    contractVersion: "plivora.batch-tasks.v1",
    type: "Image.watermark",
    modelId: "m".repeat(160),
    priority: 5,
    payload: {},
    payloadJson: "{}",
  });
  expect(normalizeBatchTaskRequest({ type: "a", modelId: "  " })).toMatchObject({ modelId: null, priority: 0 });
});

const endless: Record<string, unknown> = {};
endless.self = endless;
const TYPE_RULE = "type must contain 1-96 letters, numbers, dots, colons, underscores, or hyphens.";
const PRIORITY_RULE = "priority must be an integer between -100 and 100.";
const REFUSED: [what: string, request: object, message: string][] = [
  ["no type", {}, TYPE_RULE],
  ["a type that begins with a digit", { type: "3mf" }, TYPE_RULE],
  ["a type of 97 characters", { type: "a".repeat(97) }, TYPE_RULE],
  ["a list as payload", { type: "a", payload: [] }, "payload must be a JSON object."],
  ["a payload that holds itself", { type: "a", payload: endless }, "payload must be JSON serializable."],
  ["a payload beyond the limit", payloadOfBytes(262_145), "payload exceeds the 256 KiB task limit."],
  ["a priority between two steps", { type: "a", priority: 2.5 }, PRIORITY_RULE],
  ["a priority beyond the limit", { type: "a", priority: -101 }, PRIORITY_RULE],
];
for (const [what, request, message] of REFUSED) {
  test(`a request with ${what} is refused`, () => {
    expect(() => normalizeBatchTaskRequest(request)).toThrow(expect.objectContaining({ message, statusCode: 400 }));
  });
}

test("a payload may fill the limit, which counts bytes", () => {
  expect(normalizeBatchTaskRequest(payloadOfBytes(262_144)).payloadJson).toHaveLength(262_144 - 2);
});

test("progress fits the state of a task", () => {
  const file = { done: 2, total: 4, percent: 50, currentFile: "a.png" };
  expect(taskProgressForStatus("done", { done: 3, total: 5 })).toEqual({ done: 5, total: 5, percent: 100 });
  expect(taskProgressForStatus("cancelled", {})).toEqual({ done: 0, percent: 100 });
  expect(taskProgressForStatus("running", {})).toEqual({ percent: 0 });
  expect(taskProgressForStatus("running", file)).toEqual(file);
  expect(taskProgressForStatus("cancel_requested")).toEqual({ done: 0, total: null, percent: 0 });
});

test("a row with damaged columns still makes a task", () => {
  const row = { id: 7, type: "a", status: "error", payload: "{", result: "", progress: null, cancelRequested: 1 };
  expect(toPublicBatchTask(row as JobRow)).toEqual({
    contractVersion: "plivora.batch-tasks.v1",
    id: 7,
    taskId: "7",
    type: "a",
    modelId: null,
    status: "failed",
    priority: 0,
    progress: { done: 0, percent: 100 },
    payload: {},
    result: null,
    error: null,
    actor: { type: "user", id: "local" },
    createdAt: null,
    startedAt: null,
    finishedAt: null,
    cancelRequested: true,
  });
});

/** The text of the payload has that many bytes; one of its letters takes three of them. */
function payloadOfBytes(bytes: number) {
  return { type: "a", payload: { text: `${"a".repeat(bytes - '{"text":""}'.length - 3)}中` } };
}
