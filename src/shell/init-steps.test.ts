import { expect, test, vi } from "vitest";
import { reportFailedInitSteps, runInitStep } from "./init-steps.ts";

test("initialisers that fail are named to the user, and the others run", () => {
  const errors = vi.spyOn(console, "error").mockImplementation(() => {});
  const works = vi.fn();
  const fails = () => {
    throw new Error("broken");
  };
  runInitStep("initOne", fails);
  runInitStep("initTwo", works);
  runInitStep("initThree", fails);
  reportFailedInitSteps();
  expect(works).toHaveBeenCalledTimes(1);
  expect(errors.mock.calls[0]).toEqual(["[Init] initOne failed:", new Error("broken")]);
  const toast = document.getElementById("app-toast")?.textContent;
  expect(toast).toContain("2");
  expect(toast).toContain("initOne, initThree");
});
