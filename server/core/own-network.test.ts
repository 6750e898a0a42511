import dns from "node:dns";
import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, isIP } from "node:net";
import { hostname, type NetworkInterfaceInfo, networkInterfaces } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder } from "../../testing/folders.ts";
import { downloadFile } from "./download-helper.ts";
import { lookUpOutside } from "./own-network.ts";

vi.mock("node:os", async (load) => {
  const os = await load<typeof import("node:os")>();
  return { ...os, networkInterfaces: vi.fn(os.networkInterfaces) };
});

/** Listens at every address of this computer. */
const server = createServer((req, res) => {
  asked.push(req.url!);
  res.end("secret");
});
const asked: string[] = [];
let port: number;
beforeAll(async () => {
  await once(server.listen(0), "listening");
  port = (server.address() as AddressInfo).port;
});
beforeEach(() => {
  asked.length = 0;
});
afterAll(() => void server.close());

const fetchFrom = (host: string, outsideOnly = true) =>
  downloadFile(`http://${host}:${port}/`, join(createTestFolder(), "file"), { outsideOnly });

const own = Object.values(networkInterfaces())
  .flatMap((addresses) => addresses ?? [])
  .filter(({ address }) => !address.startsWith("fe80")) // those need a zone, which no address of a page can name
  .map(({ address, family }) => (family === "IPv6" ? `[${address}]` : address));
const here = [
  ...["localhost", "localhost.", "files.localhost", hostname(), "127.0.0.1", "127.9.9.9", "2130706433", "0x7f.1"],
  ...["0.0.0.0", "0", "[::]", "[::1]", "[::ffff:127.0.0.1]", "[::ffff:7f00:1]", "[::ffff:0:0]", ...own],
];
test.each(here)("a stranger's address doesn't reach this computer as %s", async (host) => {
  await expect(fetchFrom(host)).rejects.toThrow("own network");
  expect(asked).toEqual([]);
});

test.each(["10.0.0.8", "172.31.0.1", "192.168.1.1", "169.254.169.254", "[fd00::8]", "[fe80::1]"])(
  "nor its neighbour %s",
  async (host) => await expect(fetchFrom(host)).rejects.toThrow("own network"),
);

test.each([["127.0.0.1"], ["::ffff:127.0.0.1"], ["203.0.113.9", "192.168.0.7"]])(
  "nor by a name that leads to %s",
  async (...addresses) => {
    nameLeadsTo(addresses);
    await expect(fetchFrom("photos.example")).rejects.toThrow("own network");
    expect(asked).toEqual([]);
  },
);

test("the user's own addresses do", async () => {
  await fetchFrom("localhost", false);
  expect(asked).toEqual(["/"]);
});

test.each([
  ["198.18.0.1", "198.18.0.1/16", "198.18.0.9"],
  ["fc00::1", "fc00::1/18", "fc00::9"],
])("nor are outside hosts refused when a proxy at %s stands in for them", async (address, cidr, standIn) => {
  vi.mocked(networkInterfaces).mockReturnValueOnce({ tun0: [{ address, cidr } as NetworkInterfaceInfo] });
  const found = nameLeadsTo([standIn]);
  const answer = vi.fn();
  lookUpOutside("photos.example", { all: true }, answer);
  expect(answer).toHaveBeenCalledWith(null, found);
});

function nameLeadsTo(addresses: readonly string[]) {
  const found = addresses.map((address) => ({ address, family: isIP(address) }));
  const answer = (_host: string, _options: object, done: (error: null, found: object[]) => void) => done(null, found);
  const lookup = vi.spyOn(dns, "lookup").mockImplementation(answer as never);
  onTestFinished(() => lookup.mockRestore());
  return found;
}
