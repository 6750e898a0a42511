import { beforeEach, expect, test, vi } from "vitest";
import page from "../../../index.html?raw";
import { standBy } from "../../shell/app-context.ts";
import { setLanguage } from "../../shell/i18n.ts";
import { connectDetail } from "../shown-asset.ts";
import { bindVersionButtons, loadVersionList } from "./file-list-versions.ts";

vi.mock("../../shell/overlays/dialogs.ts", () => ({ promptDialog: async () => "First print" }));

let openId: string;
let answerSave: (answer: Response) => void;

beforeEach(() => {
  document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
  connectDetail({ ...standBy, getCurrentModelId: () => openId });
  vi.stubGlobal("fetch", async (_path: string, options?: RequestInit) =>
    options?.method === "POST"
      ? new Promise<Response>((resolve) => {
          answerSave = resolve;
        })
      : Response.json({ versions: [] }),
  );
  openId = "a";
  bindVersionButtons();
});

const button = () => document.querySelector<HTMLButtonElement>("#add-version-btn")!;
const toast = () => document.getElementById("app-toast")?.textContent;

test("while a version waits for another program, only its own asset can't save one more, and the user hears how it ends", async () => {
  setLanguage("zh");
  button().click();
  await vi.waitFor(() => expect(button().disabled).toBe(true));
  expect(toast()).toContain("正在保存版本");
  openId = "b";
  await loadVersionList("b");
  expect(button().disabled).toBe(false);
  openId = "a";
  await loadVersionList("a");
  expect(button().disabled).toBe(true);
  answerSave(Response.json({ error: "…", code: "SOURCE_STILL_WRITTEN" }, { status: 409 }));
  await vi.waitFor(() => expect(button().disabled).toBe(false));
  expect(toast()).toContain("未保存版本");
  setLanguage("en");
});
