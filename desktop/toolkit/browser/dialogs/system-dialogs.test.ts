import { chmodSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, describe, expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../../../testing/folders.ts";
import type { MessageBox } from "../../platform.ts";
import { createSystemDialogs } from "./system-dialogs.ts";

afterEach(() => vi.unstubAllEnvs());

const question: MessageBox = {
  type: "warning",
  title: "Confirm",
  message: "Open this?",
  detail: `/models/"a" & \\ 尺寸\n'b'`,
  buttons: ["Allow", "Don't"],
  defaultId: 1,
  cancelId: 1,
};

function install(name: string, script: string): string {
  const folder = createTestFolder();
  chmodSync(putFile(join(folder, name), script), 0o755);
  vi.stubEnv("PATH", `${folder}${delimiter}${process.env.PATH}`);
  return folder;
}

describe.skipIf(process.platform === "win32")("dialogs on Linux", () => {
  /** Prints what the real program does when the user has answered. */
  const answer = (output: string, exitCode = 0) =>
    install("zenity", `#!/bin/sh\nprintf '%s\\n' '${output}'\nexit ${exitCode}\n`);

  test("are answered by zenity", async () => {
    const { dialogs, chooseFromMenu } = createSystemDialogs("linux");
    answer("Allow", 1);
    expect(await dialogs.message(null, question)).toBe(0);
    answer("/models/a, b///models/尺寸");
    expect(await dialogs.open(null, { title: "", pick: "folders" })).toEqual(["/models/a, b", "/models/尺寸"]);
    const click = vi.fn();
    answer("Split");
    await chooseFromMenu([{ label: "Show", click: () => {} }, "separator", { label: "Split", click }]);
    expect(click).toHaveBeenCalledOnce();
  });

  test("a newer picker takes the place of the last one", async () => {
    install("zenity", `#!/bin/sh\ncase "$*" in *first*) exec sleep 1000;; esac\necho /models\n`);
    const { dialogs } = createSystemDialogs("linux");
    const first = dialogs.open(null, { title: "first", pick: "folder" });
    expect(await dialogs.open(null, { title: "second", pick: "folder" })).toEqual(["/models"]);
    expect(await first).toEqual([]);
  });
});

describe.skipIf(process.platform === "win32")("dialogs on a Mac", () => {
  /**
   * Runs the script as the real program of an old macOS does. The user has an answer for each kind of dialog, and cancels
   * all others.
   */
  const OSASCRIPT = `#!${process.execPath}
    const [language, name, option, script, ...rest] = process.argv.slice(2);
    if ([language, name, option].join(" ") !== "-l JavaScript -e") throw new Error("Unknown options.");
    if (/\\?[.?]/.test(script)) throw new SyntaxError("Unexpected token '?'");
    const user = JSON.parse(process.env.MAC_USER);
    const fail = (message, errorNumber) => { throw Object.assign(new Error(message), { errorNumber }); };
    const show = (dialog) => (...asked) => {
      if (!system.includeStandardAdditions) fail("Message not understood.", -1708);
      require("node:fs").writeFileSync(__dirname + "/asked.json", JSON.stringify([dialog, ...asked]));
      const answer = user[dialog] ?? fail("User canceled.", -128);
      if (dialog !== "displayDialog") return answer;
      return answer === asked[1].cancelButton ? fail("User canceled.", -128) : { buttonReturned: answer };
    };
    const system = { activate() {} };
    for (const dialog of ["displayDialog", "chooseFromList", "chooseFolder", "chooseFile"]) system[dialog] = show(dialog);
    globalThis.Application = { currentApplication: () => system };
    console.log((0, eval)(script + "; run")(rest));
  `;

  function meetUser(answers: Record<string, unknown>) {
    const folder = install("osascript", OSASCRIPT);
    vi.stubEnv("MAC_USER", JSON.stringify(answers));
    return {
      ...createSystemDialogs("darwin"),
      asked: () => JSON.parse(readFileSync(join(folder, "asked.json"), "utf8")),
    };
  }

  test("a question shows every letter, and answers the pressed button", async () => {
    const { dialogs, asked } = meetUser({ displayDialog: "Allow" });
    expect(await dialogs.message(null, question)).toBe(0);
    const { buttons } = question;
    const options = {
      withTitle: "Confirm",
      withIcon: "caution",
      buttons,
      defaultButton: "Don't",
      cancelButton: "Don't",
    };
    expect(asked()).toEqual(["displayDialog", `Open this?\n\n${question.detail}`, options]);
    expect(await meetUser({ displayDialog: "Don't" }).dialogs.message(null, question)).toBe(1);
  });

  test("more buttons than a dialog has room for are a list", async () => {
    const buttons = ["Close", "View", "Open", "Repair"];
    const box = { ...question, buttons, defaultId: 0, cancelId: 0 };
    expect(await meetUser({ chooseFromList: ["Repair"] }).dialogs.message(null, box)).toBe(3);
    expect(await meetUser({ chooseFromList: false }).dialogs.message(null, box)).toBe(0);
  });

  test("folders with any names are chosen", async () => {
    const { dialogs, asked } = meetUser({ chooseFolder: ["/models/Größe & 尺寸/", '/models/a, "b"\nc/'] });
    const chosen = await dialogs.open(null, { title: "Choose", pick: "folders" });
    expect(chosen).toEqual(["/models/Größe & 尺寸", '/models/a, "b"\nc']);
    expect(asked()).toEqual(["chooseFolder", { withPrompt: "Choose", multipleSelectionsAllowed: true }]);
    expect(await meetUser({}).dialogs.open(null, { title: "Choose", pick: "folder" })).toEqual([]);
  });

  test("only files of the wanted kinds can be chosen", async () => {
    const { dialogs, asked } = meetUser({ chooseFile: "/plugin.zip" });
    const filter = { name: "Plug-ins", extensions: ["zip"] };
    expect(await dialogs.open(null, { title: "Choose", pick: "file", filter })).toEqual(["/plugin.zip"]);
    expect(asked()).toEqual(["chooseFile", { withPrompt: "Choose", ofType: ["zip", "public.zip-archive"] }]);
  });

  test("a menu does what was chosen", async () => {
    const click = vi.fn();
    const { chooseFromMenu } = meetUser({ chooseFromList: ["Split"] });
    await chooseFromMenu([{ label: "Show", click: () => {} }, "separator", { label: "Split", click }]);
    expect(click).toHaveBeenCalledOnce();
  });
});

test.skipIf(process.platform === "win32").each([
  [
    "darwin",
    "#!/bin/sh\necho 'execution error: No user interaction allowed. (-1713)' >&2\nexit 1\n",
    "No user interaction",
  ],
  ["win32", "", "shared library"], // Windows' own program runs here, too, but finds no Windows
] as const)("on %s, a question that can't be shown is a failure", async (platform, osascript, reason) => {
  install("osascript", osascript);
  await expect(createSystemDialogs(platform).dialogs.message(null, question)).rejects.toThrow(reason);
});
