import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import type {
  DesktopPlatform,
  Download,
  KeyCombo,
  MainWindow,
  TabBrowser,
  TabOptions,
  TabRequest,
  TabView,
} from "../platform.ts";

/** A toolkit under test, with the hands of a user. */
interface TabsUnderTest {
  platform: DesktopPlatform;
  /** Where the user's own downloads go. */
  downloadsFolder: string;
  /** At a place in the window, whatever lies there. */
  click(window: MainWindow, x: number, y: number): Promise<void>;
  /** Such as "ctrl+t", for whatever has the keyboard. */
  pressKeys(keys: string): void;
  stop(): Promise<void>;
}

const TIMEOUT_MS = 400_000;
const LONGEST_MS = 120_000;
const UNREACHABLE = "http://127.0.0.1:1/";
const KEYS: readonly KeyCombo[] = [{ key: "t", with: "Control" }, { key: "F6" }];

/** Pages that do something as soon as they are there, and what becomes of the tab then. */
const pages: { name: string; script: string; follows: string[] }[] = [
  { name: "stays", script: "", follows: [] },
  { name: "moves within itself", script: `history.pushState(0, "", "/moved")`, follows: ["moved-within /moved"] },
  { name: "goes on", script: `location.href = "/next"`, follows: ["started /next", "committed /next"] },
  { name: "downloads", script: `location.href = "/file.zip"`, follows: ["started /file.zip", "kept /page"] },
  {
    name: "wants what isn't allowed",
    script: `location.href = "/refused"`,
    follows: ["started /refused", "kept /page"],
  },
  { name: "is led there", script: `location.href = "/detour"`, follows: ["started /detour", "kept /page"] },
];

/** What every implementation must do with pages of other sites over a window. */
export function describeTabs(name: string, start: (folder: string) => Promise<TabsUnderTest>): void {
  describe(name, { timeout: TIMEOUT_MS }, () => {
    const folder = mkdtempSync(join(realpathSync(tmpdir()), "plivora-tabs-"));
    const site = createServer(answer);
    const reports: string[] = [];
    const responses: string[] = [];
    const navigations: string[] = [];
    const ended = vi.fn();
    const pressed: KeyCombo[] = [];
    let pageScript = "";
    let takeDownload: (download: Download) => void = () => {};
    let origin: string;
    let desk: TabsUnderTest;
    let window: MainWindow;
    let tabBrowser: TabBrowser;
    let tab: TabView;

    beforeAll(async () => {
      await once(site.listen(0, "127.0.0.1"), "listening");
      origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
      await open();
    }, TIMEOUT_MS);
    afterAll(async () => {
      await desk?.stop();
      site.closeAllConnections();
      site.close();
      rmSync(folder, { recursive: true, force: true });
    }, TIMEOUT_MS);

    async function open(): Promise<void> {
      desk = await start(folder);
      const script = join(folder, "script.js");
      writeFileSync(script, "");
      const size = { width: 1200, height: 800, minWidth: 960, minHeight: 600 };
      window = await desk.platform.createWindow({ ...size, title: "Test", icon: "", origin, pageScript: script });
      await window.load(`${origin}/own`);
      tabBrowser = (await desk.platform.openTabBrowser())!;
      tabBrowser.onDownload((download) => {
        download.onEnd(ended);
        takeDownload(download);
      });
      tab = tabBrowser.openTab(window, tabOptions);
    }

    const pathOf = (url: string) => url.replace(origin, "");
    const tabOptions: TabOptions = {
      mayOpen: (url) => !url.endsWith("/refused"),
      keys: KEYS,
      onKeys: (combo) => pressed.push(combo),
      onNavigation: ({ type, url }) => navigations.push(`${type} ${pathOf(url)}`),
      onChange: () => {},
      onResponse: ({ method, url, status }) => responses.push(`${method} ${status} ${pathOf(url)}`),
    };

    function answer({ url = "" }: IncomingMessage, res: ServerResponse): void {
      if (url.startsWith("/report?")) reports.push(decodeURIComponent(url.slice("/report?".length)));
      if (url === "/detour") return void res.writeHead(302, { Location: "/refused" }).end();
      if (url === "/missing") return void res.writeHead(404).end();
      res.setHeader("Content-Type", url.endsWith(".zip") ? "application/zip" : "text/html");
      if (url === "/endless.zip") return void res.write("a part");
      if (url === "/broken.zip") {
        res.setHeader("Content-Length", 1000);
        return void res.write("a part", () => res.destroy());
      }
      res.end(
        url === "/page"
          ? `<title>Page</title><script>onload = () => setTimeout(() => { ${pageScript} })</script>`
          : url,
      );
    }

    /** Opens the page, which then runs the script. */
    async function show(script: string): Promise<void> {
      pageScript = script;
      navigations.length = 0;
      reports.length = 0;
      responses.length = 0;
      ended.mockClear();
      tab.load(`${origin}/page`);
      await vi.waitFor(() => expect(navigations).toContain("committed /page"), LONGEST_MS);
    }

    const report = (expression: string) => `fetch("/report?" + encodeURIComponent(${expression}))`;

    for (const { name, script, follows } of pages) {
      test(`a page that ${name}`, async () => {
        await show(script);
        await vi.waitFor(
          () => expect(navigations).toEqual(["started /page", "committed /page", ...follows]),
          LONGEST_MS,
        );
      });
    }

    test("an address that nobody answers is a failure, from which one can go back", async () => {
      await show("");
      tab.load(UNREACHABLE);
      await vi.waitFor(() => expect(navigations).toContain(`failed ${UNREACHABLE}`), LONGEST_MS);
      await vi.waitFor(() => expect(tab.canGoBack).toBe(true));
      await wait(1500); // browsers like to try again by themselves, which ends the way back
      expect(navigations.at(-1)).toBe(`failed ${UNREACHABLE}`);
      expect(tab.canGoBack).toBe(true);
      tab.back();
      await vi.waitFor(() => expect(navigations.at(-1)).toBe("committed /page"), LONGEST_MS);
      await vi.waitFor(() => expect([tab.title, tab.canGoForward]).toEqual(["Page", true]));
    });

    test("what its document holds can be read", async () => {
      await show("");
      const read = () => tab.read("({ title: document.title, path: location.pathname })");
      await vi.waitFor(async () => expect(await read()).toEqual({ title: "Page", path: "/page" }), LONGEST_MS);
    });

    test("it can be seen in its box alone, and knows when it can't", async () => {
      const state = "document.visibilityState + innerWidth + 'x' + innerHeight";
      await show(`const tell = () => ${report(state)}; tell(); onresize = document.onvisibilitychange = tell;`);
      tab.place({ x: 100, y: 100, width: 640, height: 480 });
      await vi.waitFor(() => expect(reports).toContain("visible640x480"), LONGEST_MS);
      tab.place(null);
      await vi.waitFor(() => expect(reports.at(-1)).toMatch(/^hidden/), LONGEST_MS);
    });

    /** Shows a page that tells of each key, once it has the keyboard. */
    async function typeInTab(): Promise<void> {
      await show(`document.body.tabIndex = 0; onkeydown = ({ key }) => ${report("key")}; focus();`);
      tab.place({ x: 0, y: 0, width: 640, height: 480 });
      await vi.waitFor(async () => {
        await desk.click(window, 300, 300);
        desk.pressKeys("a");
        expect(reports).toContain("a");
      }, LONGEST_MS);
    }

    test("the keys that are ours never reach the page, the others do", async () => {
      await typeInTab();
      desk.pressKeys("ctrl+t");
      desk.pressKeys("F6");
      desk.pressKeys("b");
      await vi.waitFor(() => expect(reports).toContain("b"), LONGEST_MS);
      expect(pressed).toEqual(KEYS);
      expect(reports.filter((key) => /^(t|F6)$/.test(key))).toEqual([]);
    });

    test("it lies over the window again when that has been hidden", async () => {
      await typeInTab();
      tab.place(null);
      window.hide();
      await vi.waitFor(() => expect(window.layout.isShown).toBe(false), LONGEST_MS);
      window.bringForward();
      await vi.waitFor(() => expect(window.layout.isShown).toBe(true), LONGEST_MS);
      tab.place({ x: 0, y: 0, width: 640, height: 480 });
      await vi.waitFor(async () => {
        await desk.click(window, 300, 300);
        desk.pressKeys("c");
        expect(reports).toContain("c");
      }, LONGEST_MS);
    });

    test("who closes it by the desktop's own keys means the window, and loses no page", async () => {
      const mayClose = vi.fn(() => false);
      window.onClose(mayClose);
      await typeInTab();
      desk.pressKeys("alt+F4");
      await vi.waitFor(() => expect(mayClose).toHaveBeenCalledOnce(), LONGEST_MS);
      await vi.waitFor(() => expect(navigations.slice(2)).toEqual(["started /page", "committed /page"]), LONGEST_MS);
    });

    test("one that is closed before it could open takes nothing else with it", async () => {
      const mayClose = vi.fn(() => false);
      window.onClose(mayClose);
      const hasty = tabBrowser.openTab(window, tabOptions);
      hasty.load(`${origin}/page`);
      hasty.close();
      const next = tabBrowser.openTab(window, tabOptions);
      next.load(`${origin}/next`);
      await vi.waitFor(() => expect(navigations).toContain("committed /next"), LONGEST_MS);
      next.close();
      expect(mayClose).not.toHaveBeenCalled();
    });

    test("it tells how the page's requests are answered, but not those of its frames", async () => {
      await show(`document.body.innerHTML = '<iframe srcdoc="<img src=/in-frame>"></iframe><img src=/missing>'`);
      await vi.waitFor(() => expect(responses).toContain("GET 404 /missing"), LONGEST_MS);
      expect(responses.filter((line) => line.includes("in-frame"))).toEqual([]);
    });

    test("a download lands whole where it was asked to, else with the user's own", async () => {
      const place = join(folder, "new", "größer.zip");
      const begun = vi.fn();
      takeDownload = ({ url, suggestedName, tab: from, saveTo }) => {
        saveTo(place);
        begun(url, suggestedName, from === tab);
      };
      await show(`location.href = "/file.zip"`);
      await vi.waitFor(() => expect(ended).toHaveBeenCalledWith("completed"), LONGEST_MS);
      expect(begun.mock.calls).toEqual([[`${origin}/file.zip`, "file.zip", true]]);
      expect(readFileSync(place, "utf8")).toBe("/file.zip");

      begun.mockClear();
      await show(`document.body.innerHTML = '<iframe src="/file.zip" hidden></iframe>'`);
      await vi.waitFor(() => expect(begun.mock.lastCall?.[2]).toBe(true), LONGEST_MS);

      takeDownload = () => {};
      await show(`location.href = "/own.zip"`); // what earlier tests left to the user may still be arriving
      await vi.waitFor(() => expect(readdirSync(desk.downloadsFolder)).toContain("own.zip"), LONGEST_MS);
    });

    test("a download that is cancelled, or whose line breaks, leaves nothing behind", async () => {
      const place = join(folder, "never.zip");
      takeDownload = ({ saveTo, onProgress, cancel }) => {
        saveTo(place);
        onProgress(cancel);
      };
      await show(`location.href = "/endless.zip"`);
      await vi.waitFor(() => expect(ended).toHaveBeenCalledWith("cancelled"), LONGEST_MS);
      takeDownload = ({ saveTo }) => saveTo(place);
      await show(`location.href = "/broken.zip"`);
      await vi.waitFor(() => expect(ended).toHaveBeenCalledWith("interrupted"), LONGEST_MS);
      expect(existsSync(place)).toBe(false);
    });

    test("it tells how each request ends, also those of frames, under an id of its own", async () => {
      const requests: TabRequest[] = [];
      const off = tab.onRequestEnd((request) => requests.push({ ...request, url: pathOf(request.url) }));
      const endOf = (path: string) => requests.find(({ url }) => url === path);
      takeDownload = () => {};
      await show(`document.body.innerHTML = '<iframe srcdoc="<img src=/in-frame>"></iframe><img src=/missing>';
        fetch("${UNREACHABLE}", { method: "POST" }); location.href = "/file.zip"`);
      const ends = {
        "/page": { method: "GET", status: 200, error: null },
        "/in-frame": { method: "GET", status: 200, error: null },
        "/missing": { method: "GET", status: 404, error: null },
        "/file.zip": { method: "GET", status: 200, error: null },
        [UNREACHABLE]: { method: "POST", status: null, error: expect.stringMatching(/^net::ERR_/) },
      };
      for (const [path, end] of Object.entries(ends)) {
        await vi.waitFor(() => expect(endOf(path)).toMatchObject(end), LONGEST_MS);
      }
      expect(new Set(requests.map(({ id }) => id)).size).toBe(requests.length);
      await vi.waitFor(() => expect(ended).toHaveBeenCalledWith("completed"), LONGEST_MS);
      off();
      const [before, stillTold] = [requests.length, vi.fn()];
      const offToo = tab.onRequestEnd(stillTold);
      await show("");
      await vi.waitFor(() => expect(stillTold).toHaveBeenCalled(), LONGEST_MS);
      expect(requests).toHaveLength(before);
      offToo();
    });

    test("what a site keeps outlives the program, but the window's own page doesn't find it", async () => {
      await show(`localStorage.login = "anna"; document.cookie = "login=anna; max-age=9999"; ${report("'kept'")}`);
      await vi.waitFor(() => expect(reports).toContain("kept"), LONGEST_MS);
      await desk.stop();
      await open();
      await show(report("localStorage.login + document.cookie"));
      await vi.waitFor(() => expect(reports).toContain("annalogin=anna"), LONGEST_MS);
      pageScript = report("'own:' + document.cookie");
      await window.load(`${origin}/page`);
      await vi.waitFor(() => expect(reports).toContain("own:"), LONGEST_MS);
    });
  });
}
