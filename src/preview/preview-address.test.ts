import { expect, test } from "vitest";
import { companionUrl } from "./preview-address.ts";

const ID = "d05e9df6-7a9d-4f25-8501-3303bbf36fdc";
const entry = (address: string) => `/api/zip-entry?path=${encodeURIComponent(address)}`;

const companions = [
  { of: "/downloads/a%20b/lamp.gltf", reference: "its%20data.bin", url: "/downloads/a%20b/its%20data.bin" },
  { of: "/downloads/kit/my%20files%2Flamp.gltf", reference: "lamp.bin", url: "/downloads/kit/my%20files/lamp.bin" },
  { of: "/downloads/kit/in%5Clamp.gltf?v=a/b", reference: "../lamp.bin", url: "/downloads/kit/in/../lamp.bin" },
  { of: `/downloads/${ID}_lamp.gltf`, reference: "lamp.bin", url: `/downloads/${ID}_lamp.bin` },
  { of: "/downloads/kit/parts%5Clamp.gltf", reference: "lamp.bin", url: "/downloads/kit/parts/lamp.bin" },
  { of: entry("kit.zip::in/50% off.gltf"), reference: "../its%20data.bin", url: entry("kit.zip::its data.bin") },
  { of: entry("x/kit.zip::lamp.gltf"), reference: "lamp.bin", url: entry("x/kit.zip::lamp.bin") },
  { of: "/downloads/kit/lamp.gltf", reference: "https://example.com/lamp.bin", url: "data:," },
  { of: "/downloads/kit/lamp.gltf", reference: "../%2e%2e\\api/open-folder", url: "data:," },
  { of: entry("kit.zip::lamp.gltf"), reference: "http://example.com/lamp.bin", url: "data:," },
  { of: entry("kit.zip::lamp.glb"), reference: "blob:http://here/1", url: "blob:http://here/1" },
];
for (const { of, reference, url } of companions) {
  test(`${reference} is ${url === "data:," ? "not asked for" : "found"} beside ${decodeURIComponent(of)}`, () => {
    expect(companionUrl(of, reference)).toBe(url);
  });
}
