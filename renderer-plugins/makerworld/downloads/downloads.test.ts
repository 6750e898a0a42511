import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AssetFile } from "../host-api.ts";
import { startDownloads } from "./download-stand-in.ts";

const DESIGN = "/v1/design-service/design/";
const PAGE = "https://makerworld.com/en/models/5-dragon";
const linkOf = (id: unknown) => `/v1/design-service/instance/${id}/f3mf?type=download`;
const ref = { id: "5", slug: "dragon", title: "Dragon", region: "global" } as const;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
});

/** What comes of the work, however long it pauses. */
async function outcomeOf<Result>(work: Promise<Result>): Promise<Result> {
  work.catch(() => {});
  await vi.runAllTimersAsync();
  return work;
}

/** A cloud with one design, whose profiles have links. */
function cloudWith(design: object, links: Record<string, object | number> = {}) {
  return (path: string) => {
    if (path.startsWith(DESIGN)) return design;
    const id = /instance\/(.+)\/f3mf/.exec(path)?.[1];
    return links[path] ?? (id ? { url: `https://files.bambulab.com/${id}`, filename: `plate ${id}.3mf` } : undefined);
  };
}

test("a design becomes an asset with its cover, pictures, tags and profiles", async () => {
  const instances = [
    {
      id: 1,
      title: "Big",
      pictures: ["https://files.bambulab.com/b.png", { url: "https://files.bambulab.com/a.png" }],
    },
    { id: 1 },
    { profileId: 2, name: "dir/Small.STL" },
  ];
  const design = {
    id: 5,
    modelId: "US5",
    title: "The dragon",
    coverLandscape: "https://files.bambulab.com/c.png",
    designExtension: { design_pictures: [{ imageUrl: "https://files.bambulab.com/a.png" }] },
    tags: ["beast", { name: "toy" }, { name: "" }],
    instances,
  };
  const legacyLink = "/v1/iot-service/api/user/profile/2?model_id=US5";
  const { plugin, models } = await startDownloads({
    cloud: cloudWith(design, { [legacyLink]: { download_url: "https://files.bambulab.com/2" } }),
  });
  const refreshed = vi.fn();
  window.addEventListener("qv:refresh-library", refreshed, { once: true });
  const button = document.createElement("button");
  expect(await outcomeOf(plugin._grabOne(ref, button))).toMatchObject({ profileOutcome: "complete", total: 2 });
  expect([button.textContent, button.disabled]).toEqual(["makerworld.alreadyInLibrary", true]);
  expect(refreshed).toHaveBeenCalled();
  const shared = { source: "makerworld", kind: "print_profile" };
  expect(models.importRemote.mock.calls).toEqual([
    [
      {
        name: "The dragon",
        source: "makerworld",
        sourceUrl: PAGE,
        modelId: "5",
        coverUrl: "https://files.bambulab.com/c.png",
        imageUrls: ["https://files.bambulab.com/a.png", "https://files.bambulab.com/b.png"],
        tags: ["beast", "toy"],
        files: [
          { id: "mw:instance:1", url: "https://files.bambulab.com/1", filename: "plate 1.3mf", ...shared },
          { id: "mw:profile:2", url: "https://files.bambulab.com/2", filename: "Small.STL", ...shared },
        ],
      },
    ],
  ]);
});

const file = (mediaId?: string, name = "other.3mf"): AssetFile => ({ mediaId, name, downloaded: true });
const known: [
  what: string,
  stored: AssetFile[],
  design: object,
  links: object,
  outcome: unknown[],
  fetched: string[],
][] = [
  ["has all", [file("mw:instance:1")], { instances: [{ id: 1 }] }, {}, ["complete", 1, 1], []],
  [
    "lacks one",
    [file("mw:instance:1")],
    { instances: [{ id: 1 }, { id: 2 }] },
    {},
    ["complete", 2, 2],
    ["mw:instance:2"],
  ],
  ["can't name one", [file("mw:instance:1")], { instances: [{ id: 1 }, { id: "a b" }] }, {}, ["partial", 1, 2], []],
  [
    "isn't told of all",
    [file("mw:instance:1")],
    { instances: [{ id: 1 }], instanceCount: "5" },
    {},
    ["partial", 1, 5],
    [],
  ],
  ["is refused one", [file("mw:instance:1")], { instances: [{ id: 1 }, { id: 2 }] }, { 2: 403 }, ["partial", 1, 2], []],
  ["has an older copy", [file(undefined, "PLATE_2.3mf")], { instances: [{ id: 2 }] }, {}, ["unknown", 0, 1], []],
  [
    "lacks very many",
    [],
    { instances: Array.from({ length: 81 }, (_, index) => ({ id: index + 1 })) },
    {},
    ["partial", 80, 81],
    Array.from({ length: 80 }, (_, index) => `mw:instance:${index + 1}`),
  ],
];
test.each(known)(
  "an asset that %s is completed as far as that goes",
  async (_what, files, design, links, outcome, fetched) => {
    const { plugin, models, asked } = await startDownloads({
      cloud: cloudWith(design, Object.fromEntries(Object.entries(links).map(([id, link]) => [linkOf(id), link]))),
      assets: [
        { id: "foreign", name: "", sourceUrl: "https://makerworld.com.cn/en/models/5" },
        { id: "own", name: "", sourceUrl: "https://www.makerworld.com/zh/models/5", files },
      ],
    });
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const { profileOutcome, confirmed, total } = (await outcomeOf(plugin._grabOne(ref)))!;
    expect([profileOutcome, confirmed, total]).toEqual(outcome);
    const calls = models.downloadRemoteFiles.mock.calls.map(([id, sent]) => [id, sent.map((one) => one.id)]);
    expect(calls).toEqual(fetched.length > 0 ? [["own", fetched]] : []);
    expect(asked.filter((path) => path.includes("iot-service"))).toEqual([]); // who is refused asks nowhere else
  },
);

test("what lies on a foreign host is left out, and keeps nothing else from coming", async () => {
  const foreign = "https://files.example/a.png";
  const pictures = [
    foreign,
    "http://files.bambulab.com/b.png",
    "https://bambulab.com/c.png",
    "https://notbambulab.com/d.png",
  ];
  const design = { coverUrl: foreign, instances: [{ id: 1, pictures }, { id: 2 }] };
  const { plugin, models } = await startDownloads({ cloud: cloudWith(design, { [linkOf(1)]: { url: foreign } }) });
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const cover = "https://files.bambulab.com/small.png";
  expect(await outcomeOf(plugin._grabOne({ ...ref, cover }))).toMatchObject({
    profileOutcome: "partial",
    confirmed: 1,
  });
  expect(models.importRemote.mock.calls).toMatchObject([
    [{ coverUrl: cover, imageUrls: ["https://bambulab.com/c.png"], files: [{ id: "mw:instance:2" }] }],
  ]);
  expect(warn).toHaveBeenLastCalledWith(expect.any(String), { code: "MAKERWORLD_FOREIGN_HOST", status: 0 });
});

test("a download that outlives the plug-in asks for nothing more", async () => {
  const { plugin, models, asked } = await startDownloads({ cloud: cloudWith({ instances: [{ id: 1 }, { id: 2 }] }) });
  const download = plugin._grabOne(ref);
  await vi.waitFor(() => expect(asked).toContain(linkOf(1)));
  await plugin.deactivate();
  await expect(outcomeOf(download)).rejects.toThrow("switched off");
  expect(asked).not.toContain(linkOf(2));
  expect(models.importRemote).not.toHaveBeenCalled();
});

test("what fails is told on the button, and where an account is missing the form opens", async () => {
  const answers = { design: 500 as number | object };
  const { plugin, notices } = await startDownloads({ cloud: () => answers.design });
  const button = document.body.appendChild(document.createElement("button"));
  const showForm = vi.spyOn(plugin, "_showLoginForm");
  const grab = async (status: number) => {
    answers.design = status;
    const work = plugin._grabOne(ref, button);
    await vi.waitFor(() => expect(button.disabled).toBe(false));
    const shown = button.textContent;
    await outcomeOf(work);
    return [shown, button.textContent];
  };
  expect(await grab(403)).toEqual(["makerworld.failedShort", "makerworld.downloadToLibraryBtn"]);
  expect(await grab(418)).toEqual(["makerworld.failedShort", "makerworld.downloadToLibraryBtn"]);
  expect(notices()).toEqual(["warning: makerworld.requestBlocked"]);
  expect(plugin._downloadRecovery).toMatchObject({ kind: "grab", id: "5" });
  expect(showForm).not.toHaveBeenCalled();
  expect(await grab(401)).toEqual(["makerworld.downloadToLibraryBtn", "makerworld.downloadToLibraryBtn"]);
  expect(showForm).toHaveBeenCalledExactlyOnceWith("global");
  // A queue that goes on doesn't empty the form under the user's hands.
  await expect(outcomeOf(plugin._grabOne(ref))).rejects.toMatchObject({ code: "MAKERWORLD_AUTH_REQUIRED" });
  expect(showForm).toHaveBeenCalledOnce();
});

test("ticked cards keep their region, and a refusal ends the batch", async () => {
  const hosts: string[] = [];
  const { plugin, notices } = await startDownloads({
    cloud: (path, host) => {
      if (!path.startsWith(DESIGN)) return { url: "https://files.bambulab.com/1" };
      hosts.push(host);
      return path.endsWith("/7") ? 418 : { instances: [{ id: 1 }] };
    },
  });
  const design = { title: "Dragon", slug: "", cover: null, likeCount: 1, downloadCount: 1, creator: "" };
  plugin._renderGrid(["6", "7", "8"].map((id) => ({ id, region: "global", ...design })));
  plugin._selectAll();
  plugin._state = { global: { loggedIn: false, email: "" }, china: { loggedIn: true, email: "1" } };
  await outcomeOf(plugin._batchDownload());
  expect(hosts).toEqual(["api.bambulab.com", "api.bambulab.com"]);
  expect(notices()).toEqual(["warning: makerworld.requestBlocked"]);
  expect(plugin._downloadRecovery).toMatchObject({ kind: "grab", id: "7" });
  const ticked = [...document.querySelectorAll<HTMLInputElement>(".mwp-card-sel")].map((box) => box.checked);
  expect([[...plugin._selected], ticked]).toEqual([
    ["7", "8"],
    [false, true, true],
  ]);
  expect(document.querySelector("#mwp-batch-dl")).toMatchObject({
    textContent: "makerworld.downloadSelectedPrefix2)",
    disabled: false,
  });
});

test("the detail page completes an asset, and leads to the form where an account is missing", async () => {
  const answers: { design: object | number } = { design: { instances: [{ id: 1 }, { id: 2 }] } };
  const cloud = cloudWith({});
  const { plugin, models, notices } = await startDownloads({
    cloud: (path, host) => (path.startsWith(DESIGN) && host === "api.bambulab.com" ? answers.design : cloud(path)),
    assets: [{ id: "own", name: "", sourceUrl: PAGE, files: [file("mw:instance:1")] }],
  });
  const button = document.body.appendChild(document.createElement("button"));
  const download = () => outcomeOf(plugin._downloadExistingModel({ modelId: "own", sourceUrl: PAGE, button }));
  expect(await download()).toMatchObject({ profileOutcome: "complete", confirmed: 2 });
  expect(models.downloadRemoteFiles.mock.calls[0]).toMatchObject(["own", [{ id: "mw:instance:2" }]]);
  expect([button.textContent, button.disabled]).toEqual(["detail.mwDownloadBtn", false]);
  answers.design = 401;
  plugin._close();
  await download();
  expect(notices()).toEqual(["warning: detail.downloadFailedShort"]);
  expect(document.querySelector<HTMLElement>("#mwp-login-wrap")).toMatchObject({ hidden: false });
  expect([button.textContent, button.disabled]).toEqual(["detail.mwDownloadBtn", false]);
});
