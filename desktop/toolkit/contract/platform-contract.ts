import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import type { DesktopPlatform, MainWindow, WindowOptions } from "../platform.ts";
import { type ContractSite, openContractSite } from "./contract-site.ts";

/** A toolkit under test, with the hands of a user. */
interface PlatformUnderTest {
  platform: DesktopPlatform;
  /** Presses the window's own button. */
  closeWindow(window: MainWindow): void;
  /** Presses F5. */
  reload(window: MainWindow): void;
  /** Drops a file from the disk onto the middle of the page. */
  dropFile(window: MainWindow, path: string): Promise<void>;
  stop(): Promise<void>;
}

const POLICY = "default-src 'self'";

const waitUntil = (condition: string) => `while (!(${condition})) await new Promise((done) => setTimeout(done, 10));`;
/** Nobody asks a page that the user hasn't touched. */
const BE_TOUCHED = waitUntil("navigator.userActivation.hasBeenActive");
/** For a page that is to be left: it runs the script, and the next one answers. */
const untilLeft = (script: string) => `
  if (sessionStorage.isLeft) return sessionStorage.clear();
  sessionStorage.isLeft = "yes";
  ${script}
  await new Promise(() => {});`;

/** What every implementation must do, tried in one window until it closes. The folder is for whatever it keeps. */
export function describePlatform(name: string, start: (folder: string) => Promise<PlatformUnderTest>): void {
  describe(name, () => {
    const folder = mkdtempSync(join(realpathSync(tmpdir()), "plivora-platform-"));
    let site: ContractSite;
    let foreignSite: ContractSite;
    let desk: PlatformUnderTest;
    let window: MainWindow;
    const notes: unknown[] = [];

    beforeAll(async () => {
      [site, foreignSite, desk] = await Promise.all([openContractSite(), openContractSite(), start(folder)]);
      setRules();
      setHandlers();
      window = await desk.platform.createWindow(windowOptions());
    });
    afterAll(async () => {
      await desk?.stop();
      await Promise.all([site, foreignSite].map((each) => each?.stop()));
      rmSync(folder, { recursive: true, force: true });
    });

    function windowOptions(): WindowOptions {
      const pageScript = join(folder, "script.js");
      writeFileSync(pageScript, 'desktopToolkit.publish("desk", desktopToolkit);');
      const size = { width: 1200, height: 800, minWidth: 960, minHeight: 600 };
      return { ...size, title: "Test", icon: "", origin: site.origin, pageScript };
    }

    function setRules(): void {
      const { session } = desk.platform;
      session.allowPermissions(["clipboard-sanitized-write"]);
      session.onRequest(({ page, frame }) =>
        frame && frame === page?.mainFrame && frame.origin === site.origin ? { "X-Local-Token": "secret" } : null,
      );
      session.onResponse(({ url, headers }) => {
        const policy = url.endsWith("/locked") ? `script-src 'unsafe-inline'; sandbox allow-scripts` : POLICY;
        return { ...headers, "Content-Security-Policy": [policy] };
      });
    }

    function setHandlers(): void {
      const { bridge } = desk.platform;
      bridge.handle("who", ({ page, frame }, ...args) => ({
        isMain: page === window.page && frame !== null && frame === page.mainFrame,
        origin: frame?.origin,
        args,
      }));
      bridge.handle("fail", () => Promise.reject(new Error("No such thing")));
      bridge.handleSync("later", async (_from, value) => `${value} answered`);
      bridge.handleSync("fail-at-once", () => {
        throw new Error("No such thing");
      });
      bridge.onMessage("note", (_from, note) => notes.push(note));
      bridge.onMessage("repeat", ({ page }, news) => page.send("news", news));
    }

    const runInPage = (script: string, path?: string) => site.run(script, window.load, path);

    test("the page asks, tells and hears; its own frame is the sender", async () => {
      const outcome = await runInPage(`
        const heard = [];
        const hear = (news) => heard.push(news);
        const stop = desk.subscribe("news", hear);
        desk.subscribe("news", hear);
        desk.tell("repeat", "first");
        await desk.request("who"); // the news come before its answer
        stop();
        stop();
        desk.tell("repeat", { second: true });
        return {
          who: await desk.request("who", 1, { two: [null] }),
          failure: await desk.request("fail").catch((error) => error.message),
          later: desk.requestSync("later", "question"),
          failedAtOnce: desk.requestSync("fail-at-once"),
          known: [desk.handles("who"), desk.handles("nobody")],
          heard,
        };`);
      expect(outcome).toEqual({
        who: { isMain: true, origin: site.origin, args: [1, { two: [null] }] },
        failure: "No such thing",
        later: "question answered",
        failedAtOnce: null,
        known: [true, false],
        heard: ["first", "first", { second: true }],
      });
    });

    test("only the main frame has the bridge, and only its requests carry the header", async () => {
      site.files.set("/frame", `<script src="/frame.js"></script>`);
      site.files.set("/frame.js", `fetch("/from-frame").then(() => parent.postMessage(typeof desk, "*"))`);
      site.files.set("/worker.js", `fetch("/from-worker").then(() => postMessage(typeof desk))`);
      const bridges = await runInPage(`
        const answerOf = (place) => new Promise((done) => { place.onmessage = ({ data }) => done(data); });
        const add = (tag, members) => document.body.appendChild(Object.assign(document.createElement(tag), members));
        await fetch("/from-main", { headers: { "x-local-token": "forged" } });
        add("a", { href: "/download", download: "" }).click();
        const fromFrame = answerOf(window);
        add("iframe", { src: "/frame" });
        const inFrame = await fromFrame;
        add("iframe", {});
        const emptyFrame = document.querySelector("iframe:last-child").contentWindow;
        await emptyFrame.fetch("/from-empty-frame");
        return [inFrame, typeof emptyFrame.desk, await answerOf(new Worker("/worker.js"))];`);
      expect(bridges).toEqual(["undefined", "undefined", "undefined"]);
      const tokens = new Map(site.requests().map(({ path, token }) => [path, token]));
      const withToken = ["/script.js", "/from-main", "/download"];
      const without = ["/frame", "/frame.js", "/from-frame", "/from-empty-frame", "/worker.js", "/from-worker"];
      expect(withToken.map((path) => tokens.get(path))).toEqual(withToken.map(() => "secret"));
      expect(without.filter((path) => !tokens.has(path) || tokens.get(path))).toEqual([]);
    });

    test("a page of another site has neither", async () => {
      const script = `await fetch("${site.origin}/from-stranger"); return typeof desk;`;
      await runInPage("return 1;");
      expect(await foreignSite.run(script, window.load)).toBe("undefined");
      expect(site.requests()).toContainEqual({ path: "/from-stranger", token: undefined });
      expect(window.page.mainFrame?.origin).toBe(foreignSite.origin);
    });

    test("a document that is locked in a sandbox acts for nobody", async () => {
      site.files.set("/locked", `<script>desk.tell("note", "the locked page")</script><img src="/image">`);
      await runInPage("return 1;");
      await window.load(`${site.origin}/locked`);
      expect(window.page.mainFrame?.origin).toBe("null");
      expect(notes).toEqual([]);
    });

    test("documents and workers obey the changed policy", async () => {
      const evaluate = 'let outcome = "ran"; try { eval("1"); } catch { outcome = "refused"; }';
      site.files.set("/worker.js", `${evaluate} postMessage(outcome);`);
      const outcome = await runInPage(`
        const worker = new Worker("/worker.js");
        const fromWorker = await new Promise((done) => { worker.onmessage = ({ data }) => done(data); });
        ${evaluate}
        return [outcome, fromWorker];`);
      expect(outcome).toEqual(["refused", "refused"]);
    });

    test("nothing but the allowed permission is granted, and no further window opens", async () => {
      const outcome = await runInPage(`
        const state = async (name) => (await navigator.permissions.query({ name })).state;
        const opened = window.open("/another");
        ${waitUntil("!opened || opened.closed")}
        return [await state("clipboard-write"), await state("geolocation"), await state("notifications")];`);
      expect(outcome).toEqual(["granted", "denied", "denied"]);
    });

    test("a dropped file tells its path, one that the page made has none", async () => {
      const path = join(folder, "größer 'und' schöner.stl");
      writeFileSync(path, "solid a");
      const script = `
        document.body.ondragover = (event) => event.preventDefault();
        const drop = await new Promise((done) => { document.body.ondrop = (event) => {
          event.preventDefault();
          done(desk.pathsForFiles([new File(["x"], "made.stl"), ...event.dataTransfer.files]));
        }; });
        return [...drop, ...desk.pathsForFiles([])];`;
      const show = async (address: string) => {
        await window.load(address);
        await desk.dropFile(window, path);
      };
      expect(await site.run(script, show)).toEqual(["", path]);
    });

    test("a second launch hands its data to the first", async () => {
      const { app } = desk.platform;
      const heard = vi.fn();
      app.on("second-instance", heard);
      expect(await app.lock(folder, { key: "first" })).toBe(true);
      expect(await app.lock(folder, { key: "second" })).toBe(false);
      expect(await app.lock(join(folder, "other"), {})).toBe(true);
      await vi.waitFor(() => expect(heard.mock.calls).toEqual([[{ key: "second" }]]));
    });

    test("what one launch encrypts, the next one can read", async () => {
      const { openEncryption } = desk.platform;
      const encrypted = (await openEncryption())!.encryptString("schlüssel");
      expect(encrypted.includes("schl")).toBe(false);
      expect((await openEncryption())!.decryptString(encrypted)).toBe("schlüssel");
    });

    test("there is no page to go back to", async () => {
      await runInPage(waitUntil("history.length === 1"));
    });

    test("what a page saves when it is about to go arrives as its own, and can be waited for", async () => {
      const save = 'addEventListener("beforeunload", () => fetch("/save", { method: "PATCH", keepalive: true }));';
      const saved = { path: "/save", token: "secret" };
      const mayClose = vi.fn(() => false);
      window.onClose(mayClose);
      await runInPage(`${save} ${BE_TOUCHED}`);
      desk.closeWindow(window);
      await vi.waitFor(() => expect(mayClose).toHaveBeenCalled());
      await window.finishSending();
      expect(site.requests()).toContainEqual(saved);

      await site.run(untilLeft(save), async (address) => {
        await window.load(address);
        desk.reload(window);
      });
      await vi.waitFor(() => expect(site.requests()).toContainEqual(saved));
    });

    test("closing is asked for each time, leaving a page is not, but F5 breaks nothing off", async () => {
      const mayClose = vi.fn(() => false);
      const closed = vi.fn();
      const work = 'addEventListener("beforeunload", (event) => event.preventDefault());';
      window.onClose(mayClose);
      window.on("closed", closed);
      await runInPage(BE_TOUCHED);
      for (const times of [1, 2]) {
        desk.closeWindow(window);
        await vi.waitFor(() => expect(mayClose).toHaveBeenCalledTimes(times));
        // The page answers once this close is over; the browser wouldn't hear the next one sooner.
        expect(await window.hasWorkInHand()).toBe(false);
      }
      await runInPage(untilLeft(`${work} ${BE_TOUCHED} location.reload();`));
      expect(mayClose).toHaveBeenCalledTimes(2);

      const tellLater = 'addEventListener("beforeunload", () => setTimeout(desk.tell, 500, "note", "still there"));';
      await runInPage(`${work} ${tellLater} ${BE_TOUCHED}`);
      desk.reload(window);
      await vi.waitFor(() => expect(notes).toContain("still there"));
      desk.closeWindow(window);
      await vi.waitFor(() => expect(mayClose).toHaveBeenCalledTimes(3));
      expect(await window.hasWorkInHand()).toBe(true);
      expect(window.destroyed).toBe(false);

      mayClose.mockReturnValue(true);
      desk.closeWindow(window);
      await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce());
      expect(window.destroyed).toBe(true);
    });

    test("while a launch speaks its last words, the next one can take its place", async () => {
      let next: PlatformUnderTest | undefined;
      const outcome = new Promise((done) => {
        desk.platform.app.quit(async () => {
          next = await start(folder);
          const isHeld = await next.platform.app.lock(folder, {});
          const opened = next.platform.createWindow(windowOptions());
          done([isHeld, await opened.then(({ destroyed }) => destroyed, String)]);
        });
      });
      expect(await outcome).toEqual([true, false]);
      await next?.stop();
    });
  });
}
