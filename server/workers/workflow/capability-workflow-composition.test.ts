import { expect, test, vi } from "vitest";
import { createCapabilityWorkflowComposition } from "./capability-workflow-composition.ts";
import type { CapabilityStepContext, CapabilityStepHandlers } from "./capability-workflow-runner.ts";

const answering = (answer: unknown) => () => Promise.resolve(answer);
const handlers: CapabilityStepHandlers = {
  collect: answering({ title: "花瓶" }),
  watermark: answering(["a.png"]),
  seo: answering({ title: "Vase" }),
  ocr: answering(null),
};
const run = (request: unknown, more: Partial<CapabilityStepHandlers> = {}) =>
  createCapabilityWorkflowComposition({ handlers: { ...handlers, ...more } }).run(request);
const failure = { code: "capability_workflow_runner_failed", message: "Capability workflow runner failed." };

test("steps run in the order of the request, and each is told what came before", async () => {
  const contexts: CapabilityStepContext[] = [];
  const tell = (answer: unknown) => (context: CapabilityStepContext) => {
    contexts.push(context);
    return Promise.resolve(answer);
  };
  const request = { steps: ["seo", "collect"], inputs: { collect: { productId: "7" }, seo: ["a"] } };
  const result = await run(request, { collect: tell({ n: 2 }), seo: tell({ n: 1 }) });
  const results = { seo: { n: 1 }, collect: { n: 2 } };
  expect(result).toStrictEqual({ version: "0.1.0", steps: ["seo", "collect"], results });
  expect(contexts).toStrictEqual([
    { step: "seo", capability: "commerce.seo", input: ["a"], priorResults: {} },
    {
      step: "collect",
      capability: "commerce.taobao.product.read",
      input: { productId: "7" },
      priorResults: { seo: { n: 1 } },
    },
  ]);
});

const part = {};
const wide = "a".repeat(262_144);
const refused: [what: string, request: unknown][] = [
  ["no steps", { steps: [], inputs: {} }],
  ["a step twice", { steps: ["seo", "seo"], inputs: { seo: 1 } }],
  ["an unknown step", { steps: ["print"], inputs: { print: 1 } }],
  ["an input missing", { steps: ["seo", "ocr"], inputs: { seo: 1 } }],
  ["an input too many", { steps: ["seo"], inputs: { seo: 1, ocr: 1 } }],
  ["a login", { steps: ["seo"], inputs: { seo: { "private-key": "" } } }],
  ["a part that two steps share", { steps: ["seo", "ocr"], inputs: { seo: part, ocr: [part] } }],
  ["too much text for one step", { steps: ["seo"], inputs: { seo: [wide, wide, wide, wide, "a"] } }],
];
for (const [what, request] of refused) {
  test(`a workflow with ${what} isn't begun`, async () => {
    const seo = vi.fn(handlers.seo);
    await expect(run(request, { seo })).rejects.toMatchObject(failure);
    expect(seo).not.toHaveBeenCalled();
  });
}

const shared = { a: 1 };
const broken: [what: string, collect: () => unknown][] = [
  ["fails", () => Promise.reject(new Error("password=secret"))],
  ["answers before it can have worked", () => ({})],
  ["answers nothing", answering(undefined)],
  ["names its provider", answering({ providerId: "a" })],
  ["answers what another step has answered", answering(shared)],
];
for (const [what, collect] of broken) {
  test(`a step that ${what} ends the workflow`, async () => {
    const ocr = vi.fn(handlers.ocr);
    const steps = { steps: ["seo", "collect", "ocr"], inputs: { seo: 1, collect: 1, ocr: 1 } };
    const more = { seo: answering(shared), collect: collect as CapabilityStepHandlers["collect"], ocr };
    await expect(run(steps, more)).rejects.toMatchObject(failure);
    expect(ocr).not.toHaveBeenCalled();
  });
}

test("steps may pass on what they were told", async () => {
  const passOn = ({ priorResults }: CapabilityStepContext) => Promise.resolve(priorResults.collect);
  const steps = { steps: ["collect", "seo", "ocr"], inputs: { collect: 1, seo: 1, ocr: 1 } };
  const { results } = await run(steps, { seo: passOn, ocr: passOn });
  expect(results).toEqual({ collect: { title: "花瓶" }, seo: { title: "花瓶" }, ocr: { title: "花瓶" } });
});

test("all four handlers are needed, as plain functions", () => {
  const others = [{ seo: undefined }, { seo: async () => null }, { print: handlers.seo }];
  for (const more of others) {
    expect(() => createCapabilityWorkflowComposition({ handlers: { ...handlers, ...more } as never })).toThrow(
      expect.objectContaining({ code: "capability_workflow_composition_invalid" }),
    );
  }
});
