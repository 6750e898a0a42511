/*
 * Checks that a run with two waiting steps asks for them one after the other on a single card,
 * with events dispatched by hand and the approvals collected by a stub of fetch.
 */
import { expect, test, vi } from "vitest";
import { initWorkflowPanel } from "./workflow-panel.ts";

test("of two steps that wait for a yes together, the second question follows the first", async () => {
  const approved: unknown[] = [];
  // Keeps the step ids in the order in which they are approved.
  vi.stubGlobal("fetch", async (_path: string, { body }: { body: string }) => {
    approved.push(JSON.parse(body).stepId);
    return Response.json({ ok: true, status: "paused" });
  });
  const tell = (event: string, payload: object) => {
    const detail = { type: `workflow.${event}`, payload: { runId: "run", ...payload } };
    document.dispatchEvent(new CustomEvent("sse:workflow", { detail }));
  };
  initWorkflowPanel();
  tell("started", { totalSteps: 2 });
  tell("paused_for_approval", { stepId: "a", description: "Make a lamp" });
  tell("paused_for_approval", { stepId: "b", description: "Make a vase" });
  const card = document.querySelector("[data-run-id=run]")!;
  const approve = () => card.querySelector<HTMLButtonElement>(".btn-primary")?.click();

  // The later question takes the place of the earlier one, so "b" is asked first and "a" comes
  // back after it.
  expect(card.textContent).toContain('Step "Make a vase" needs manual approval');
  approve();
  await vi.waitFor(() => expect(card.textContent).toContain('Step "Make a lamp" needs manual approval'));
  approve();
  await vi.waitFor(() => expect(approved).toEqual(["b", "a"]));
  // With nothing left to ask, the text put there by the last approval stays.
  expect(card.textContent).toContain("Continuing…");
});
