import { afterEach, beforeEach, expect, test, vi } from "vitest";

const mainLoaded = vi.fn();

const json = (status: number, body: unknown) => new Response(JSON.stringify(body), { status });
const ticket = "0123456789abcdef".repeat(4);
const reopen = /Open in Browser/;

beforeEach(() => {
  vi.resetModules();
  vi.doMock("./main.ts", () => {
    mainLoaded();
    return {};
  });
  mainLoaded.mockClear();
  document.body.innerHTML = "<div id='app-body'></div>";
});
afterEach(() => vi.unstubAllGlobals());

const cases = [
  { name: "the desktop window needs no ticket", hash: "", answers: [json(200, { authorized: true })], loads: true },
  {
    name: "a ticket is exchanged first",
    hash: `#plivora-session=${ticket}`,
    answers: [json(200, { authorized: true }), json(200, { authorized: true })],
    loads: true,
  },
  { name: "a short ticket is never sent", hash: `#plivora-session=${ticket.slice(1)}`, answers: [], loads: false },
  { name: "nor one in capitals", hash: `#plivora-session=${ticket.toUpperCase()}`, answers: [], loads: false },
  {
    name: "a refused ticket ends the pairing",
    hash: `#plivora-session=${ticket}`,
    answers: [json(401, {})],
    loads: false,
  },
  { name: "a session must be authorised", hash: "", answers: [json(200, { authorized: false })], loads: false },
];
for (const { name, hash, answers, loads } of cases) {
  test(name, async () => {
    window.location.hash = hash;
    const waiting = [...answers];
    const fetchStub = vi.fn(async (_path: string) => waiting.shift() ?? Promise.reject(new Error("offline")));
    vi.stubGlobal("fetch", fetchStub);
    await import("./desktop-session-bootstrap.ts");

    await vi.waitFor(() =>
      expect(mainLoaded.mock.calls.length + document.querySelectorAll("[role=alert]").length).toBe(1),
    );
    expect(fetchStub).toHaveBeenCalledTimes(answers.length);
    expect(window.location.hash).toBe("");
    expect(document.getElementById("app-body") !== null).toBe(loads);
    if (!loads) expect(document.body.textContent).toMatch(reopen);
  });
}
