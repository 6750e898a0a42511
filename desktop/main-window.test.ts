import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createTestFolder, putFile } from "../testing/folders.ts";
import { readConfigMain } from "./desktop-settings.ts";
import { createMainWindow } from "./main-window.ts";
import { createMessages } from "./messages.ts";
import { createRecordedPlatform } from "./toolkit/recorded/recorded-platform.ts";

async function openWindow({ settings, isImporting = async () => false }: Options = {}) {
  const { platform, record, answers, closeWindow } = createRecordedPlatform();
  const data = createTestFolder();
  if (settings) putFile(join(data, "config.json"), settings);
  const balloon = vi.fn();
  const window = createMainWindow({
    platform,
    folders: { data },
    mt: createMessages("en"),
    tray: () => (settings ? { balloon } : null),
    isImporting,
  });
  await window.open();
  return { window, data, record, answers, closeWindow, balloon };
}

interface Options {
  /** With settings there is a tray. */
  settings?: string;
  isImporting?: () => Promise<boolean>;
}

test("without a tray the program ends with its window, but asks while an import runs", async () => {
  const idle = await openWindow();
  idle.closeWindow();
  await vi.waitFor(() => expect(idle.record.quits).toBe(1));
  expect(idle.record.messages).toEqual([]);

  const busy = await openWindow({ isImporting: async () => true });
  busy.closeWindow();
  await vi.waitFor(() => expect(busy.record.messages).toHaveLength(1));
  expect(busy.record.quits).toBe(0);
  busy.answers.message = () => 0;
  busy.closeWindow();
  await vi.waitFor(() => expect(busy.record.quits).toBe(1));

  const sending = await openWindow();
  sending.answers.hasWorkInHand = () => true;
  sending.closeWindow();
  await vi.waitFor(() => expect(sending.record.messages).toHaveLength(1));
  expect(sending.record.quits).toBe(0);
});

test("with a tray, quitting asks as well before something is lost", async () => {
  const settings = '{ "closeAction": "quit" }';
  for (const way of ["closeWindow", "quit"] as const) {
    const { window, record, answers, closeWindow } = await openWindow({ settings });
    const quit = { closeWindow, quit: window.quit }[way];
    answers.hasWorkInHand = () => true;
    quit();
    await vi.waitFor(() => expect(record.messages).toHaveLength(1));
    expect(record.quits).toBe(0);
    answers.message = () => 0;
    quit();
    await vi.waitFor(() => expect(record.quits).toBe(1));
  }
});

test("closing once more takes a hidden question away and asks anew", async () => {
  const { record, answers, closeWindow } = await openWindow({ isImporting: async () => true });
  answers.message = ({ signal }) => new Promise((_, fail) => signal?.addEventListener("abort", fail));
  for (const times of [1, 2]) {
    closeWindow();
    await vi.waitFor(() => expect(record.messages).toHaveLength(times));
  }
  expect(record.messages.map(({ signal }) => signal?.aborted)).toEqual([true, false]);
  expect(record.quits).toBe(0);
});

test("the program ends only after what the page still sends", async () => {
  for (const settings of [undefined, '{ "closeAction": "quit" }']) {
    const { record, answers, closeWindow } = await openWindow({ settings });
    let answer = () => {};
    const finishSending = vi.fn(() => new Promise<void>((done) => (answer = done)));
    answers.finishSending = finishSending;
    closeWindow();
    await vi.waitFor(() => expect(finishSending).toHaveBeenCalled());
    expect(record.quits).toBe(0);
    answer();
    await vi.waitFor(() => expect(record.quits).toBe(1));
  }
});

test("a question that can't be shown keeps nobody in the program", async () => {
  const { record, answers, closeWindow } = await openWindow({ isImporting: async () => true });
  answers.message = () => Promise.reject(new Error("no zenity"));
  closeWindow();
  await vi.waitFor(() => expect(record.quits).toBe(1));
});

test("with a tray the window hides there and says so once; only the exact setting quits", async () => {
  const { window, data, record, closeWindow, balloon } = await openWindow({ settings: '{ "closeAction": "QUIT" }' });
  closeWindow();
  closeWindow();
  expect(balloon).toHaveBeenCalledOnce();
  expect(readConfigMain(data)).toEqual({ closeAction: "QUIT", closeToTrayNoticeShown: true });
  expect(window.current()).not.toBeNull();
  expect(record.quits).toBe(0);

  const quitting = await openWindow({ settings: '{ "closeAction": "quit" }' });
  quitting.closeWindow();
  await vi.waitFor(() => expect(quitting.record.quits).toBe(1));
});
