import type { RequestHandler } from "express";
import sharp from "sharp";
import { BAMBU_LAB_API, IP_INFORMATION_URL } from "../server/core/outside-addresses.ts";
import { breakOff, type openOutsideWorld } from "./outside-world.ts";
import { tetrahedron, threeMf } from "./samples.ts";

/** The password of every account, and the code that comes by e-mail and SMS. */
export const MAKERWORLD_PASSWORD = "open sesame";
export const MAKERWORLD_CODE = "246810";

/** Each region has accounts and designs of its own: design 1001 is a dragon here and a lantern there. */
const REGIONS = {
  global: {
    api: new URL(BAMBU_LAB_API.global).hostname,
    site: "makerworld.com",
    files: "files.bambulab.com",
    subjects: ["Dragon", "Boat", "Vase", "Fox"],
    tag: "model",
  },
  china: {
    api: new URL(BAMBU_LAB_API.china).hostname,
    site: "makerworld.com.cn",
    files: "files.bambulab.cn",
    subjects: ["灯笼", "花瓶", "小船", "狐狸"],
    tag: "模型",
  },
} as const;
type Region = keyof typeof REGIONS;

const FIRST_DESIGN = 1001;
const DESIGNS = 500;
const FAVOURITES = 3;

const answerWith =
  (status: number, body: object, headers = {}): RequestHandler =>
  (_req, res) =>
    void res.status(status).set(headers).json(body);

const REFUSALS = {
  captcha: answerWith(418, { captchaId: "c1", error: "verify" }),
  busy: answerWith(429, {}, { "Retry-After": "1" }),
  broken: answerWith(500, {}),
  cutOff: (_req, res) => breakOff(res.set("Content-Length", "1000"), '{"title": "Dra'),
} satisfies Record<string, RequestHandler>;

/** What the cloud can be asked for. */
type Request =
  | "search"
  | "design"
  | "likes"
  | "collected"
  | "ownLikes"
  | "instance"
  | "profile"
  | "login"
  | "emailCode"
  | "smsCode"
  | "address"
  | "picture"
  | "file";

/**
 * Plays MakerWorld: the clouds of both regions with their designs, pictures, print profiles and sign-in, the web sites, and
 * the service that tells one's own address.
 *
 *     const cloud = playMakerWorld(await openOutsideWorld());
 *     cloud.refuse("design", "captcha", { nth: 3 }); // the third design that is asked for from now on
 *     cloud.change("global", 1002, { instances: [] });
 *
 * The keywords "model" and "模型" find all designs of a region, "dragon" a quarter. An account in `cautiousAccounts` needs a
 * code after its password.
 */
export function playMakerWorld(outside: Pick<Awaited<ReturnType<typeof openOutsideWorld>>, "host">) {
  /** The tokens that are valid; clearing them ends all sessions. */
  const tokens = new Map<string, Region>();
  const cautiousAccounts = new Set<string>();
  const changes = new Map<string, object>();
  const asked = new Map<Request, number>();
  /** Each answers the requests of its kind from number `from` up to `end`, which isn't refused any more. */
  const refusals: { request: Request; answer: RequestHandler; from: number; end: number }[] = [];
  const { hostname, pathname } = new URL(IP_INFORMATION_URL);
  outside.host(hostname).get(pathname, unlessRefused("address"), answerWith(200, { ip: "203.0.113.7", country: "DE" }));
  playCloud("global");
  playCloud("china");
  return { tokens, cautiousAccounts, refuse, change };

  /**
   * Refuses such requests, or answers them in a way of one's own: the nth that comes from now on, of whichever region, and
   * as many in all as `times` says.
   */
  function refuse(
    request: Request,
    answer: keyof typeof REFUSALS | RequestHandler,
    { nth = 1, times = 1 }: { nth?: number; times?: number } = {},
  ): void {
    const from = (asked.get(request) ?? 0) + nth;
    refusals.push({
      request,
      answer: typeof answer === "string" ? REFUSALS[answer] : answer,
      from,
      end: from + times,
    });
  }

  /** Puts other fields into a design's record, or makes one that no search finds. */
  function change(region: Region, id: number, fields: object): void {
    changes.set(`${region} ${id}`, { ...changes.get(`${region} ${id}`), ...fields });
  }

  function unlessRefused(request: Request): RequestHandler {
    return (req, res, next) => {
      const number = (asked.get(request) ?? 0) + 1;
      asked.set(request, number);
      const refusal = refusals.find((one) => one.request === request && one.from <= number && number < one.end);
      if (refusal) refusal.answer(req, res, next);
      else next();
    };
  }

  function playCloud(region: Region): void {
    const { api: apiHost, site, files: fileHost, subjects, tag } = REGIONS[region];
    const api = outside.host(apiHost);
    const accountsWithCode = new Set<string>();
    const designs = Array.from({ length: DESIGNS }, (_, index) => describeDesign(index));

    const sendCode: RequestHandler = ({ body }, _res, next) => {
      accountsWithCode.add(body.email ?? body.phone);
      next();
    };
    const accept = answerWith(200, { success: true });
    api.post("/v1/user-service/user/sendemail/code", sendCode, unlessRefused("emailCode"), accept);
    api.post("/v1/user-service/user/sendsmscode", sendCode, unlessRefused("smsCode"), accept);
    api.post("/v1/user-service/user/login", unlessRefused("login"), ({ body: { account, password, code } }, res) => {
      const isRight = code
        ? code === MAKERWORLD_CODE && accountsWithCode.has(account)
        : password === MAKERWORLD_PASSWORD;
      if (!isRight) res.status(400).json({ code: 2, error: "Incorrect password or code." });
      else if (!code && cautiousAccounts.has(account)) res.json({ loginType: "verifyCode" });
      else res.json({ accessToken: createToken(), refreshToken: "", expiresIn: 7_776_000 });
    });

    api.use(({ headers }, res, next) => {
      const token = headers.authorization?.replace("Bearer ", "") ?? "";
      if (tokens.get(token) === region) next();
      else res.status(401).json({ error: "Sign in first." });
    });
    api.get("/v1/search-service/select/design2", unlessRefused("search"), ({ query }, res) => {
      const keyword = String(query.keyword).toLowerCase();
      const sort = query.sort as "likeCount" | "downloadCount" | "publishTime";
      const found = designs
        .filter(({ title, tags }) => [title, ...tags].some((text) => text.toLowerCase().includes(keyword)))
        .sort((one, other) => other[sort] - one[sort]);
      res.json({ hits: page(found, query), total: found.length });
    });
    api.get("/v1/design-service/design/:id", unlessRefused("design"), ({ params }, res) => {
      const design = designs.find(({ id }) => String(id) === params.id);
      const changed = changes.get(`${region} ${params.id}`);
      if (design || changed) res.json({ ...design, ...changed });
      else res.status(404).json({ error: "No such design." });
    });
    const favourites: [Request, path: string][] = [
      ["likes", "/v1/design-service/user/like/design/list"],
      ["collected", "/v1/design-service/user/collect/design/list"],
      ["ownLikes", "/v1/user/design/list"],
    ];
    for (const [request, path] of favourites) {
      api.get(path, unlessRefused(request), ({ query }, res) => {
        res.json({ hits: page(designs.slice(0, FAVOURITES), query), total: FAVOURITES });
      });
    }
    api.get("/v1/design-service/instance/:id/f3mf", unlessRefused("instance"), ({ params, query }, res) => {
      if (query.type === "download") res.json(linkProfile(Number(params.id)));
      else res.status(400).json({});
    });
    api.get("/v1/iot-service/api/user/profile/:id", unlessRefused("profile"), ({ params, query }, res) => {
      if (query.model_id) res.json(linkProfile(Number(params.id) - 1_000_000));
      else res.status(400).json({});
    });

    const files = outside.host(fileHost);
    files.get("/pictures/:name", unlessRefused("picture"), async ({ params }, res) => {
      res.type("png").send(await drawPicture(String(params.name).replace(/\.png$/, "")));
    });
    files.get("/profiles/:id.3mf", unlessRefused("file"), ({ params, query }, res) => {
      const triangles = tetrahedron(10 + (Number(params.id) % 50));
      if (query.signature) res.send(threeMf({ triangles, metadata: { Title: `Profile ${params.id}` } }));
      else res.status(403).end();
    });
    outside.host(site).get("/", (_req, res) => void res.send(`<!doctype html><title>${site}</title>`));
    outside.host(site).get("/en/models/:name", ({ params }, res) => {
      res.send(`<!doctype html><title>${params.name}</title><h1>Verify that you are human</h1>`);
    });

    function createToken(): string {
      const token = `token-of-${region}-${crypto.randomUUID()}`;
      tokens.set(token, region);
      return token;
    }

    function describeDesign(index: number) {
      const id = FIRST_DESIGN + index;
      const subject = subjects[index % subjects.length]!;
      const title = `${subject} ${Math.floor(index / subjects.length) + 1}`;
      const picture = (name: string) => `https://${fileHost}/pictures/${encodeURIComponent(`${title} ${name}`)}.png`;
      return {
        id,
        modelId: `US${id}`,
        title,
        slug: region === "global" ? title.toLowerCase().replace(" ", "-") : "",
        coverUrl: picture("cover"),
        likeCount: 10_000 - index,
        downloadCount: 5000 + ((index * 7) % DESIGNS),
        publishTime: index,
        createdAt: 1_700_000_000 + index,
        updatedAt: 1_700_000_000 + index,
        designCreator: { name: region === "global" ? "Ann" : "小安" },
        tags: [tag, subject.toLowerCase()],
        designExtension: { design_pictures: [{ url: picture("photo") }] },
        instances: [1, 2].map((number) => ({
          id: id * 10 + number,
          profileId: id * 10 + number + 1_000_000,
          title: `Plate ${number}`,
          pictures: [{ url: picture(`plate ${number}`) }],
        })),
      };
    }

    function linkProfile(id: number) {
      return { name: `Plate ${id}.3mf`, url: `https://${fileHost}/profiles/${id}.3mf?signature=s` };
    }
  }
}

function page<Item>(items: readonly Item[], { limit, offset }: { limit?: unknown; offset?: unknown }): Item[] {
  return items.slice(Number(offset), Number(offset) + Number(limit));
}

/** Its text on a colour that follows from the text. */
function drawPicture(text: string): Promise<Buffer> {
  const hue = [...text].reduce((sum, letter) => sum + letter.codePointAt(0)! * 37, 0) % 360;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="400" height="300">
    <rect width="400" height="300" fill="hsl(${hue}, 45%, 45%)"/>
    <text x="200" y="160" fill="white" font-size="34" font-family="sans-serif" text-anchor="middle">${text}</text></svg>`;
  return sharp(Buffer.from(svg)).png().toBuffer();
}
