import { expect, test } from "vitest";
import { openTestDesktop } from "../testing/desktop.ts";
import { createBrowserAccess } from "./browser-access.ts";
import { APP_ORIGIN } from "./web-boundary.ts";

const TICKET = "a".repeat(64);

async function openAccess({ ticket, hasServer = true }: { ticket?: string; hasServer?: boolean }) {
  const { context, record, show } = await openTestDesktop();
  const sessions = { mintTicket: () => ticket, revokeAll: (token: unknown) => token === "token" };
  const browserSessions = () => (hasServer ? sessions : undefined);
  const act = createBrowserAccess({ ...context, browserSessions, writeToken: "token", origin: APP_ORIGIN });
  return { act, record, show };
}

test("the user's browser gets the library with a ticket, and all can be shut out again", async () => {
  const { act, record } = await openAccess({ ticket: TICKET });
  expect([act(), act(true)]).toEqual([true, true]);
  expect(record.opened).toEqual([`${APP_ORIGIN}/#plivora-session=${TICKET}`]);
});

test("nothing opens without a proper ticket or a server, or while the window shows another site", async () => {
  for (const lack of [{}, { ticket: "A".repeat(64) }, { ticket: TICKET, hasServer: false }]) {
    const { act, record } = await openAccess(lack);
    expect([act(), record.opened]).toEqual([false, []]);
  }
  const { act, record, show } = await openAccess({ ticket: TICKET });
  show(`${APP_ORIGIN}7`);
  expect([act(), act(true), record.opened]).toEqual([false, false, []]);
});
