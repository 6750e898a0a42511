/*
 * Exercises the issue list's paging in a real DOM, with a page loader that each test supplies.
 * openList mounts a list that holds one issue and a cursor, so a second page is still to come.
 * Showing it is enough to start the first load; the tests then wait for what the reader sees.
 */
import { expect, test, vi } from "vitest";
import type { ReadinessIssue, ReadinessIssuePage } from "../../../common/product/readiness.ts";
import { ApiError } from "../../shell/api.ts";
import { createIssueList } from "./issue-list.ts";

const issue = (field: string): ReadinessIssue => {
  return { field, label: field, message: "", severity: "required", fixAction: field, target: { kind: "field", field } };
};

function openList(loadPage: (cursor: string) => Promise<Partial<ReadinessIssuePage>>) {
  const onOutdated = vi.fn();
  const load = vi.fn(loadPage as (cursor: string) => Promise<ReadinessIssuePage>);
  // The cursor "1" is what the loader must receive first; null would mean that nothing is left to
  // load.
  const options = { label: "Errors", issues: [issue("a")], cursor: "1", onOutdated, onFix() {}, loadPage: load };
  const list = createIssueList(options);
  document.body.replaceChildren(list.root);
  list.show();
  const labels = () => [...list.root.querySelectorAll(".issue b")].map(({ textContent }) => textContent);
  return { list, load, labels, onOutdated, retry: list.root.querySelector<HTMLButtonElement>(".btn")! };
}

test("a page that fails is asked for again only when the user wants it, with the same cursor", async () => {
  let isDown = true;
  const { load, labels, retry } = openList(async () => {
    if (isDown) throw new Error("offline");
    return { items: [issue("b")], nextCursor: null };
  });
  // The retry button appears once the rejected load has been handled, so the call count is settled
  // by then.
  await vi.waitFor(() => expect(retry.hidden).toBe(false));
  expect([load.mock.calls.length, labels()]).toEqual([1, ["a"]]);
  isDown = false;
  retry.click();
  await vi.waitFor(() => expect(labels()).toEqual(["a", "b"]));
  // A failure leaves the cursor where it was, hence "1" twice.
  expect([load.mock.calls, retry.hidden]).toEqual([[["1"], ["1"]], true]);
});

test("issues of a product that has changed are no failure", async () => {
  const { onOutdated, retry } = openList(async () => {
    throw new ApiError("/issues", 409, { code: "READINESS_SNAPSHOT_CHANGED" });
  });
  await vi.waitFor(() => expect(onOutdated).toHaveBeenCalledOnce());
  expect(retry.hidden).toBe(true);
});
