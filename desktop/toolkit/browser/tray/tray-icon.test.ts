import { expect, onTestFinished, test, vi } from "vitest";
import { openSessionBus } from "../../../../testing/session-bus.ts";
import { openPanel } from "../../../../testing/tray.ts";
import type { TrayOptions } from "../../platform.ts";
import { showTrayIcon } from "./tray-icon.ts";

const LONG = { timeout: 300_000 };
const iconOptions = (more: Partial<TrayOptions> = {}): TrayOptions => ({
  title: "Plivora",
  icon: "public/tray-icon.png",
  menu: [],
  onActivate: () => {},
  ...more,
});

test("the icon is in whatever panel there is, and its menu and itself can be pressed", async () => {
  onTestFinished(await openSessionBus());
  const [onActivate, click] = [vi.fn(), vi.fn()];
  const icon = showTrayIcon(iconOptions({ onActivate, menu: [{ label: "Open_it", click }, "separator"] }));
  onTestFinished(icon.remove);
  expect(icon.current()).toBeNull();

  for (const times of [1, 2]) {
    const panel = await openPanel();
    await vi.waitFor(() => expect(icon.current()).not.toBeNull(), LONG);
    expect(await panel.labels()).toEqual(["Open__it", undefined]);
    await panel.press("Open__it");
    await panel.pressIcon();
    expect([click, onActivate].map(({ mock }) => mock.calls.length)).toEqual([times, times]);
    panel.close();
    await vi.waitFor(() => expect(icon.current()).toBeNull(), LONG);
  }
});
