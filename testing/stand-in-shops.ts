import type { openOutsideWorld } from "./outside-world.ts";
import { png } from "./samples.ts";
import { SHOP_ANSWERS, SHOP_MANUALS, SHOP_PICTURES } from "./shop-pages.ts";

/** Plays the shops whose products `SHOP_PRODUCTS` lists, their picture hosts and a host that no shop has named. */
export function playShops(outside: Awaited<ReturnType<typeof openOutsideWorld>>): void {
  const answers = new Map<string, string | Buffer>([
    ...Object.entries(SHOP_ANSWERS),
    ...SHOP_PICTURES.map((address, index) => [address, png(400, 300 + index)] as const), // each of its own content
    ...SHOP_MANUALS.map((address) => [address, Buffer.from("%PDF-1.4\n%%EOF\n")] as const),
  ]);
  for (const host of new Set([...answers.keys()].map((address) => new URL(address).hostname))) {
    outside.host(host).use((req, res) => {
      const answer = answers.get(`https://${host}${req.path}`);
      if (answer === undefined) res.status(404).type("html").send("<!doctype html><title>Not found</title>");
      else res.type(typeOf(req.path, answer)).send(answer);
    });
  }
}

function typeOf(path: string, answer: string | Buffer): string {
  if (typeof answer !== "string") return path.endsWith(".pdf") ? "pdf" : "png";
  return path.endsWith(".js") ? "json" : "html";
}
