import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createTestFolder } from "../testing/folders.ts";
import { findFreePort } from "../testing/free-port.ts";
import { openOutsideWorld } from "../testing/outside-world.ts";
import { openTestScreen } from "../testing/screen.ts";
import { killWindow, launchWindow } from "./desktop-program.ts";
import { handsIn, useHands } from "./hands.ts";

const HOST = "models.example";
const SITE = `https://${HOST}`;
/** The first page starts a second browser, which takes a busy machine more than half a minute. */
const PATIENCE_MS = 180_000;
/** Where things are on the site's pages. */
const PLACES = { first: [100, 40], second: [300, 40], third: [500, 40] } as const;

const html = (body: string) => `<!doctype html><title>Models</title><link rel="icon" href="data:,">
  <style>form > * { position: fixed; top: 20px; width: 180px; height: 40px; } :nth-child(1) { left: 20px }
    :nth-child(2) { left: 220px } :nth-child(3) { left: 420px }</style>
  <script>
    let count = 0;
    const tell = () => fetch("/seen/" + document.visibilityState + "?" + (Date.now() * 1000 + ++count));
    onload = () => requestAnimationFrame(tell); // not before it can be seen
    document.onvisibilitychange = tell;
  </script>${body}`;
const SEARCH = `<form action="/search"><input name="q"><select name="kind"><option>all<option>toys</select><button>Go`;
const LOGIN = `<form action="/login" method="post"><input name="name"><input type="password" name="password"><button>Go`;

let closeScreen: () => Promise<void>;
beforeAll(async () => {
  closeScreen = await openTestScreen();
});
afterAll(() => closeScreen());

test("a model site works in a tab, gives way to dialogs, and knows its visitor after a restart", async () => {
  const outside = await openOutsideWorld();
  const site = outside.host(HOST);
  site.get("/", (_req, res) => void res.send(html(SEARCH)));
  site.get("/login", (_req, res) => void res.send(html(LOGIN)));
  site.post("/login", (_req, res) => void res.cookie("visitor", "anna", { maxAge: 9_999_999 }).redirect("/welcome"));
  site.use((_req, res) => void res.send(html("")));
  const asked = () => outside.requests.flatMap(({ url }) => (url.startsWith(SITE) ? url.slice(SITE.length) : []));
  const timeOf = (path: string) => Number(path.split("?")[1]);
  const isSeen = (state: string) =>
    vi.waitFor(() => {
      const seen = asked().filter((path) => path.startsWith("/seen/"));
      const last = seen.sort((one, other) => timeOf(one) - timeOf(other)).at(-1); // they can overtake each other
      expect(last).toMatch(`/${state}?`);
    }, PATIENCE_MS);
  const isOpen = async (path: string) => {
    await vi.waitFor(() => expect(asked()).toContain(path), PATIENCE_MS);
    await isSeen("visible");
  };

  const [userData, port] = [createTestFolder(), await findFreePort()];
  const program = await launchWindow(port, userData);
  const { click, visit } = handsIn(program);
  await click("#privacy-notice button");
  await visit(SITE);
  await isOpen("/");
  await click("#qb-content", PLACES.first);
  useHands("type", "boat");
  await click("#qb-content", PLACES.second);
  useHands("key", "Down", "Return");
  await click("#qb-content", PLACES.third);
  await isOpen("/search?q=boat&kind=toys");

  await click("#settings-btn");
  await isSeen("hidden");
  await click("#sw-close-btn");
  await isSeen("visible");
  useHands("search", "--onlyvisible", "--name", "^Plivora$", "windowminimize");
  await isSeen("hidden");
  useHands("search", "--name", "^Plivora$", "windowactivate");
  await isSeen("visible");

  await visit(`${SITE}/login`);
  await isOpen("/login");
  await click("#qb-content", PLACES.first);
  useHands("type", "anna");
  await click("#qb-content", PLACES.third);
  await isOpen("/welcome");
  await killWindow(program, userData);

  const again = await launchWindow(port, userData);
  await handsIn(again).visit(`${SITE}/later`);
  await isOpen("/later");
  expect(outside.requests.at(-1)?.headers.cookie).toBe("visitor=anna");
  await killWindow(again, userData);
  // Neither the window's browser nor that of the tabs has spoken with anybody by itself.
  expect(outside.requests.filter(({ url }) => new URL(url).hostname !== HOST)).toEqual([]);
});
