import { afterEach, expect, test, vi } from "vitest";
import { createTaskApi, shownForm, shownProblem, submitForm } from "./task-api-stand-in.ts";
import { offerTask, type TaskApi } from "./task-plugin.ts";

const offerSorting = (api: TaskApi) =>
  offerTask(api, {
    taskType: "sort",
    buttonId: "sorter",
    commandId: "sort",
    toolName: "sort.createTask",
    toolParameters: { required: [], properties: {} },
    texts: "sort",
    fields: { order: { label: "sort.order", kind: "text" } },
    readPayload: ({ order }) => ({ order }),
  });

afterEach(() => document.body.replaceChildren());

test("a double click makes one task", async () => {
  const api = createTaskApi();
  await offerSorting(api);
  api.ui.addToolbarButton.mock.lastCall![0].onClick();
  submitForm({ order: "a-z" });
  submitForm();
  await vi.waitFor(() => expect(shownForm()).toBeNull());
  expect(api.tasks.create.mock.calls).toEqual([[{ type: "sort", payload: { order: "a-z" } }]]);
  expect(api.ui.notify).toHaveBeenCalledExactlyOnceWith("en sort.queued 7", "success");
});

test("a refused task leaves the form as it is; after the form has closed, the refusal is told all the same", async () => {
  const api = createTaskApi();
  await offerSorting(api);
  api.ui.addToolbarButton.mock.lastCall![0].onClick();
  api.tasks.create.mockRejectedValue(new Error("Too many"));
  submitForm({ order: "a-z" });
  await vi.waitFor(() => expect(shownProblem()).toBe("en sort.failed Too many"));
  expect(document.querySelector("input")!.value).toBe("a-z");
  submitForm();
  document.querySelector<HTMLElement>("[type=button]")!.click();
  expect(shownForm()).toBeNull();
  await vi.waitFor(() => expect(api.ui.notify).toHaveBeenCalledWith("en sort.failed Too many", "error"));
});

test("the assistant's arguments become the task as they are", async () => {
  const api = createTaskApi();
  await offerSorting(api);
  const { name, handler } = api.agent.registerTool.mock.lastCall![0];
  expect(name).toBe("sort.createTask");
  expect(await handler({ by: "size" })).toEqual({ taskId: "7" });
  expect(api.tasks.create).toHaveBeenCalledWith({ type: "sort", payload: { by: "size" } });
});

test("there is one form at a time, in the language of the page, and none after the end", async () => {
  const page = { language: "en" };
  const api = createTaskApi(page);
  const end = await offerSorting(api);
  const button = api.ui.addToolbarButton.mock.lastCall![0];
  const command = api.ui.addCommand.mock.lastCall![0];
  page.language = "zh";
  api.i18n.onLangChanged.mock.lastCall![0]();
  expect([button.label, button.tooltip, command.label]).toEqual(["zh sort.name", "zh sort.tooltip", "zh sort.name"]);
  button.onClick();
  document.querySelector("input")!.value = "a-z";
  command.handler();
  expect([...document.querySelectorAll("input")].map((input) => input.value)).toEqual([""]);
  expect(document.querySelector("h2")!.textContent).toBe("zh sort.title");
  await end();
  expect(shownForm()).toBeNull();
  expect(api.ui.removeCommand).toHaveBeenCalledWith("sort");
});
