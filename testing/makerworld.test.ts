import { expect, test } from "vitest";
import { MAKERWORLD_CODE, MAKERWORLD_PASSWORD, playMakerWorld } from "./makerworld.ts";
import { openOutsideWorld } from "./outside-world.ts";

const HOSTS = { global: "https://api.bambulab.com/v1", china: "https://api.bambulab.cn/v1" };

async function askUserService(
  region: keyof typeof HOSTS,
  path: string,
  body: object,
): Promise<{ accessToken: string }> {
  const answer = await fetch(`${HOSTS[region]}/user-service/user/${path}`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  });
  return answer.json() as Promise<{ accessToken: string }>;
}

test("played regions sign in, number their designs apart, hand out files, and refuse when told to", async () => {
  const cloud = playMakerWorld(await openOutsideWorld());
  const byCode = { account: "1", code: MAKERWORLD_CODE };
  expect(await askUserService("china", "login", byCode)).toEqual({ code: 2, error: expect.any(String) });
  await askUserService("china", "sendsmscode", { phone: "1" });
  const tokens = {
    china: (await askUserService("china", "login", byCode)).accessToken,
    global: (await askUserService("global", "login", { account: "a", password: MAKERWORLD_PASSWORD })).accessToken,
  };
  const ask = (region: keyof typeof HOSTS, path: string, token = tokens[region]) =>
    fetch(`${HOSTS[region]}/${path}`, { headers: { Authorization: `Bearer ${token}` } });
  // biome-ignore lint/suspicious/noExplicitAny: what comes is what is tested
  const read = async (path: string): Promise<any> => (await ask("global", path)).json();

  const search = await read("search-service/select/design2?keyword=MODEL&limit=48&offset=480&sort=likeCount");
  expect(search).toMatchObject({ total: 500, hits: { length: 20 } });
  const design = "design-service/design/1001";
  expect(await (await ask("china", design)).json()).toMatchObject({ title: "灯笼 1" });
  const { title, coverUrl, instances } = await read(design);
  expect(title).toBe("Dragon 1");
  const { url } = await read(`design-service/instance/${instances[0].id}/f3mf?type=download`);
  const beginnings = [coverUrl, url].map(async (address) => (await (await fetch(address)).text()).slice(0, 4));
  expect(await Promise.all(beginnings)).toEqual(["\ufffdPNG", "PK\u0003\u0004"]);

  expect((await ask("china", design, tokens.global)).status).toBe(401);
  cloud.refuse("design", "captcha", { nth: 2, times: 2 });
  const statuses = [];
  for (const _time of Array(4)) statuses.push((await ask("global", design)).status);
  expect(statuses).toEqual([200, 418, 418, 200]);
  cloud.refuse("design", "cutOff");
  await expect(read(design)).rejects.toThrow();
});
