import { expect, test } from "vitest";
import { openTestDesktop } from "../testing/desktop.ts";
import { setupLegalIPC } from "./legal-documents.ts";

test("only known documents open, and the page hears why one doesn't", async () => {
  const { context, call, record, show } = await openTestDesktop();
  setupLegalIPC(context);
  expect(await call("open-legal-document", "privacy")).toBe("");
  expect(await call("open-licenses")).toBe("");
  expect(record.opened).toEqual([expect.stringMatching(/legal.PRIVACY\.md$/), expect.stringMatching(/licenses$/)]);
  for (const id of ["Privacy", "../package.json", "toString"]) {
    expect(await call("open-legal-document", id)).toBe("Unknown legal document");
  }
  context.platform.shell.openPath = () => Promise.reject(new Error("nothing opens it"));
  expect(await call("open-legal-document", "support")).toBe("nothing opens it");
  show("https://site.example");
  expect(await call("open-licenses")).toBe(context.mt("ipcDenied"));
});
