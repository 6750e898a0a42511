import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openManagedFolders } from "../../server/core/managed-folders.ts";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { createMessages } from "../messages.ts";
import { createRecordedPlatform } from "../toolkit/recorded/recorded-platform.ts";
import { reportStartupFailure } from "./failure-report.ts";
import { startupDiagnosticLine } from "./startup-diagnostic.ts";

const mt = createMessages("en-US");
const damaged = new Error("ERR_DB_INTEGRITY_CHECK");

const thrown: [string, unknown, string, string][] = [
  [
    "a system code comes before the message",
    Object.assign(new Error("secret"), { code: "EACCES" }),
    "OTHER_STARTUP",
    "EACCES",
  ],
  ["a message that is no code stays out", new Error("token=secret"), "OTHER_STARTUP", "UNKNOWN"],
  [
    "a computed member isn't asked",
    {
      get code() {
        throw new Error("asked");
      },
    },
    "OTHER_STARTUP",
    "UNKNOWN",
  ],
  ["nothing at all", undefined, "OTHER_STARTUP", "UNKNOWN"],
  ["our own refusal", new Error("BUILD_FILE_MISMATCH"), "BUILD", "BUILD_FILE_MISMATCH"],
];
test.each(thrown)("the line that a failed start leaves: %s", (_what, error, category, code) => {
  expect(startupDiagnosticLine(error, "ADMISSION")).toBe(
    `{"stage":"ADMISSION","category":"${category}","code":"${code}"}\n`,
  );
});

test("a taken port gets a plain box with the codes to pass on, and what to do", async () => {
  const { platform, record } = createRecordedPlatform();
  await reportStartupFailure(new Error("DESKTOP_PORT_OCCUPIED"), "ADMISSION", { platform, data: "/", mt });
  expect(record.errors).toEqual([
    {
      title: "Plivora startup stopped",
      content: expect.stringMatching(/listener.*\nADMISSION \/ DESKTOP_PORT_OCCUPIED\n.*choose Quit in its tray menu/),
    },
  ]);
});

test("a folder that can't be used is named by its setting, which the user can mend", async () => {
  const { platform, record } = createRecordedPlatform();
  const data = createTestFolder();
  const open = async () => openManagedFolders({ coversDir: putFile(join(data, "file")) }, data);
  const failure = await open().catch((error) => error);
  await reportStartupFailure(failure, "DATA_DIRECTORY", { platform, data, mt });
  expect(record.errors[0]?.content).toMatch(/DATA_DIRECTORY \/ .*\n.*: coversDir$/);
});

test("a damaged library can be looked at, but not through a link", async () => {
  const data = createTestFolder();
  const link = join(createTestFolder(), "link");
  symlinkSync(data, link);
  const { platform, record, answers } = createRecordedPlatform();
  answers.message = () => 2;
  for (const folder of [data, link])
    await reportStartupFailure(damaged, "SERVER_IMPORT", { platform, data: folder, mt });
  expect(record.messages.map(({ buttons }) => buttons.length)).toEqual([3, 2]);
  expect(record.opened).toEqual([data]);
});
