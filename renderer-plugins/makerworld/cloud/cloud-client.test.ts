/*
 * Drives the cloud methods of a started plug-in against a host whose outside requests are mocked,
 * so that the tests can see what is sent and choose what comes back. The first half covers single
 * calls: sessions, refusals, repeated requests and unreadable answers. The rest covers what search
 * and favourites make of the answers, and a session that vanishes between two attempts. Tests with
 * waits put fake timers in place once the plug-in has started.
 */
import { afterEach, expect, test, vi } from "vitest";
import { startPlugin } from "../host-stand-in.ts";
import { sessionKey } from "./sessions.ts";

// Also runs after a failed test; fake timers left behind would keep the waits of later tests from
// ending.
afterEach(() => vi.useRealTimers());

test("a call bears the session of its region, and without one nothing is asked", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["china"] });
  host.outside.mockResolvedValue({ body: { title: "灯笼" } });
  expect(await plugin._bambuJson("/v1/a")).toEqual({ title: "灯笼" });
  const [url, request] = host.outside.mock.lastCall!;
  expect(url).toBe("https://api.bambulab.cn/v1/a");
  expect(request!.headers).toMatchObject({ Authorization: "Bearer token-china" });

  // Forgets the calls but keeps the answer set above. Without it the check for no request would
  // count the earlier call.
  host.outside.mockClear();
  await expect(plugin._bambuJson("/v1/a", { region: "global" })).rejects.toMatchObject({
    code: "MAKERWORLD_AUTH_REQUIRED",
    statusCode: 401,
    region: "global",
    message: "makerworld.signInRequired",
  });
  expect(host.outside).not.toHaveBeenCalled();
  // A full address is taken as it stands, without the region's base in front.
  await plugin._bambuJson("https://who.example/json", { auth: false });
  expect(host.outside.mock.lastCall![1]!.headers).not.toHaveProperty("Authorization");
});

/**
 * Each error lists what differs from the defaults that the test fills in. A captcha id of blanks
 * counts as none, and an `error` that is no text gives way to the general message.
 */
const refusals: [reply: { status: number; body?: unknown }, error: object][] = [
  [
    { status: 418, body: { captchaId: "c1" } },
    { code: "MAKERWORLD_CHALLENGE_REQUIRED", captchaRequired: true },
  ],
  [
    { status: 418, body: { captchaId: " " } },
    { code: "MAKERWORLD_REQUEST_BLOCKED", captchaRequired: false },
  ],
  [
    { status: 403, body: { code: "NOT_YOURS", message: "It is private." } },
    { code: "NOT_YOURS", message: "It is private." },
  ],
  [
    { status: 404, body: "" },
    { code: "MAKERWORLD_API_ERROR", message: "MakerWorld API returned HTTP 404" },
  ],
  [
    { status: 400, body: { error: { reason: "odd" } } },
    { code: "MAKERWORLD_API_ERROR", message: "MakerWorld API returned HTTP 400" },
  ],
  [
    { status: 302, body: "null" },
    { code: "MAKERWORLD_API_ERROR", upstreamStatus: 302 },
  ],
];
for (const [reply, error] of refusals) {
  test(`a call that is answered with ${JSON.stringify(reply)} fails once and for all`, async () => {
    const { plugin, host } = await startPlugin({ signedIn: ["global"] });
    host.outside.mockResolvedValue(reply);
    const expected = { statusCode: 502, upstreamStatus: reply.status, region: "global", ...error };
    await expect(plugin._bambuJson("/v1/a")).rejects.toMatchObject(expected);
    // None of these statuses is 429 or from 500 up, so no second request may follow, not even for
    // the redirect.
    expect(host.outside).toHaveBeenCalledOnce();
  });
}

test("a busy cloud is asked again after as long as it wants, and given up after four requests", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["global"] });
  vi.useFakeTimers();
  host.outside
    .mockResolvedValueOnce({ status: 429, headers: { "retry-after": "20" } })
    .mockResolvedValueOnce({ status: 503 });
  const answer = plugin._bambuJson("/v1/a");
  // The cloud asked for 20 s, so one millisecond earlier there may be just the first request.
  await vi.advanceTimersByTimeAsync(19_999);
  expect(host.outside).toHaveBeenCalledTimes(1);
  // The first 701 ms reach 20,700, the latest moment for the second request. That was attempt 1,
  // so the next wait is 2 s and at most 700 ms more.
  await vi.advanceTimersByTimeAsync(701 + 2700);
  expect(await answer).toEqual({});

  host.outside.mockClear().mockResolvedValue({ status: 503 });
  // The expectation is attached before the clock moves; otherwise the call would fail during the
  // advance with nobody handling it.
  const failure = expect(plugin._bambuJson("/v1/a")).rejects.toMatchObject({ upstreamStatus: 503 });
  // The longest waits after the first three requests: 1, 2 and 4 s, each with 700 ms on top.
  await vi.advanceTimersByTimeAsync(1700 + 2700 + 4700);
  await failure;
  expect(host.outside).toHaveBeenCalledTimes(4);
});

test("a page in the place of an answer proves no sign-in", async () => {
  const { plugin, host } = await startPlugin();
  host.outside.mockResolvedValue({ status: 503, body: "<html>" });
  const signIn = plugin._bambuJson("/v1/login", { method: "POST", body: { account: "ada" }, auth: false });
  await expect(signIn).rejects.toThrow("AUTH_RESPONSE_INVALID");
  // A 503 would normally be asked again. Here the unreadable body of a POST without a session
  // fails the call before its status is looked at.
  expect(host.outside).toHaveBeenCalledOnce();
});

test("a search finds designs by whatever names the cloud gives their fields", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["global"] });
  const hits = [
    {
      id: 5,
      title: "Fox",
      coverSmall: "https://a/s.png",
      cover: "https://a/l.png",
      likeCount: 3,
      designCreator: { name: "Ada" },
    },
    { designId: "6", name: "Boat", slug: "boat", creator: { name: "Bob" } },
    { title: "Without a number" },
  ];
  // The third hit has no id and is dropped, while the total stays the cloud's own 90.
  host.outside.mockResolvedValue({ body: { hits, total: 90 } });
  const found = await plugin._makerWorldSearch("a fox", { offset: 48 });
  const [url] = host.outside.mock.lastCall!;
  expect(url).toMatch(/design2\?keyword=a\+fox&limit=48&offset=48&sort=likeCount$/);
  expect(found).toEqual({
    list: [
      {
        id: "5",
        title: "Fox",
        cover: "https://a/s.png",
        likeCount: 3,
        downloadCount: 0,
        creator: "Ada",
        slug: "",
        region: "global",
      },
      {
        id: "6",
        title: "Boat",
        cover: null,
        likeCount: 0,
        downloadCount: 0,
        creator: "Bob",
        slug: "boat",
        region: "global",
      },
    ],
    total: 90,
    offset: 48,
    limit: 48,
  });
  // A `hits` that is no list has to fail, or a changed answer would look like a search without
  // results.
  host.outside.mockResolvedValue({ body: { hits: "none" } });
  await expect(plugin._makerWorldSearch("fox")).rejects.toThrow();
});

test("favourites come from the first place that has a list, but a missing sign-in ends the search for it", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["global"] });
  host.outside
    .mockResolvedValueOnce({ status: 404 })
    .mockResolvedValueOnce({ body: { data: [{ designId: 5, id: 9 }] } });
  // The 404 of the first place is passed over. In the second, `designId` wins over `id`, which
  // here is another number.
  expect(await plugin._makerWorldFavorites()).toMatchObject({ list: [{ id: "5" }], total: 1 });
  expect(host.outside).toHaveBeenCalledTimes(2);

  host.outside.mockClear().mockResolvedValue({ status: 401 });
  await expect(plugin._makerWorldFavorites()).rejects.toMatchObject({ code: "MAKERWORLD_AUTH_REQUIRED" });
  // The other places would want the same session, so they aren't asked.
  expect(host.outside).toHaveBeenCalledOnce();
  host.outside.mockResolvedValue({ status: 404 });
  // When every place fails, the caller gets the error and not an empty list, which would read as
  // having no favourites.
  await expect(plugin._makerWorldFavorites()).rejects.toMatchObject({ upstreamStatus: 404 });
});

test("a session is read anew for each attempt", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["global"] });
  vi.useFakeTimers();
  host.outside.mockImplementation(async () => {
    // The session vanishes while the first request is under way, as if the user signed out. The
    // second attempt must notice that instead of sending the old token again.
    host.secrets.delete(sessionKey("global"));
    return { status: 503 };
  });
  const failure = expect(plugin._bambuJson("/v1/a")).rejects.toMatchObject({ code: "MAKERWORLD_AUTH_REQUIRED" });
  await vi.advanceTimersByTimeAsync(1700);
  await failure;
});
