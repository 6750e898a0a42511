import { beforeEach, expect, test, vi } from "vitest";
import { type ConversionApi, offerConversion } from "./conversion.ts";

const api = {
  models: { get: vi.fn() },
  ui: { addContextMenuItem: vi.fn(), notify: vi.fn() },
  i18n: { t: (key: string) => key },
} satisfies ConversionApi;
const request = vi.fn();
vi.stubGlobal("fetch", request);

beforeEach(() => vi.resetAllMocks());

/** Answers the notices. */
async function convert(): Promise<string[]> {
  const conversion = { icon: "🧊", from: ".blend", route: "/convert", texts: "glb", nothingToConvert: "noFile" };
  offerConversion(api, conversion);
  await api.ui.addContextMenuItem.mock.lastCall![0].handler({ modelId: "a" });
  return api.ui.notify.mock.calls.map(([message, type]) => `${type}: ${message}`);
}

test("the server converts the file that the asset has", async () => {
  api.models.get.mockResolvedValue({ files: [{ name: "a.stl" }, { name: "Dragon", localName: "DRAGON.BLEND" }] });
  request.mockResolvedValue(Response.json({ ok: true, file: "dragon.glb" }));
  expect(await convert()).toEqual(["info: glb.converting", "success: glb.convertDone"]);
  const asked = expect.objectContaining({ method: "POST", body: '{"modelId":"a"}' });
  expect(request).toHaveBeenCalledExactlyOnceWith("/convert", asked);
});

test("an asset that can't be read, or has no such file, isn't converted", async () => {
  api.models.get.mockRejectedValueOnce(new Error("Gone"));
  expect(await convert()).toEqual(["error: glb.loadModelFailed"]);
  api.models.get.mockResolvedValueOnce({}).mockResolvedValueOnce({ files: [{ name: "a.blend", localName: "a.stl" }] });
  await convert();
  expect((await convert()).slice(1)).toEqual(["info: glb.noFile", "info: glb.noFile"]);
  expect(request).not.toHaveBeenCalled();
});

const failures: [name: string, answer: () => Promise<Response>, notice: string][] = [
  [
    "the server's own words",
    async () => Response.json({ error: "Blender not found" }, { status: 502 }),
    "Blender not found",
  ],
  ["a failure without words", async () => new Response("<html>", { status: 500 }), "glb.convertFailed"],
  ["no answer", () => Promise.reject(new TypeError("Failed to fetch")), "glb.convertFailed"],
];
test.each(failures)("a failed conversion is told: %s", async (_name, answer, notice) => {
  api.models.get.mockResolvedValue({ files: [{ name: "a.blend" }] });
  request.mockImplementation(answer);
  expect(await convert()).toEqual(["info: glb.converting", `error: ${notice}`]);
});
