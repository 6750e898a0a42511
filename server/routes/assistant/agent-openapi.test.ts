import { expect, test } from "vitest";
import { addAsset } from "../../../testing/assets.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { createModelList } from "../../assets/list/model-list.ts";
import { addJob, readTask } from "../../tasks/job-queue.ts";
import { takeNextJob } from "../../tasks/next-job.ts";
import { createAgentOpenApi } from "./agent-openapi.ts";

const FITS: Readonly<Record<string, (value: unknown) => boolean>> = {
  string: (value) => typeof value === "string",
  number: Number.isFinite,
  integer: Number.isInteger,
  array: Array.isArray,
};

test("a client that checks answers against the description takes any asset, and gets as many as described", () => {
  const { components, paths } = createAgentOpenApi(3456);
  const db = openTestLibrary();
  for (let number = 0; number < 60; number++) addAsset(db, { id: `${number}`, source: "agent", rating: 4.5 });
  const { models } = createModelList(db)({});

  const fields = Object.entries(components.schemas.Model.properties as Record<string, { type: string; enum?: [] }>);
  const unfit = fields.filter(([name, { type, enum: values }]) => {
    const value = (models[0] as unknown as Record<string, unknown>)[name];
    return !FITS[type]!(value) || values?.includes(value as never) === false;
  });
  expect(unfit).toEqual([]);
  const limit = paths["/api/models"]!.get!.parameters!.find(({ name }) => name === "limit");
  expect(limit).toMatchObject({ schema: { default: models.length } });
});

test("such a client also follows a task that the server itself works on", () => {
  const { BatchTask } = createAgentOpenApi(3456).components.schemas;
  const db = openTestLibrary();
  const id = addJob(db, { type: "embed_model", payload: {} });
  takeNextJob(db, "embed_model");
  expect(BatchTask.properties).toHaveProperty("status.enum", expect.arrayContaining([readTask(db, id).status]));
});
