// How long the product collector's readers take for a page of 2.5 million characters, beside a plain scan of the same
// text. Most of the pages were made to keep a reader busy. Run it with: node bench/collector-readers.mjs
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { build } from "vite";

const PLUGIN = "renderer-plugins/productpack-collector";
const LENGTH = 2_500_000;
const SHOP = "https://shop.example/products/cup";

const folder = mkdtempSync(join(tmpdir(), "plivora-bench-"));
try {
  const readers = await loadReaders();
  const pages = createPages();
  for (const read of Object.values(readers)) read(pages["a shop's page"]); // the first time, code is slow
  console.log(`milliseconds for ${LENGTH} characters\n`);
  const names = ["plain scan", ...Object.keys(readers)];
  console.log(["".padEnd(34), ...names].join("  "));
  for (const [name, html] of Object.entries(pages)) {
    // The scan stands first here as it does in names, because the row below takes the width of
    // each column from the name at the same index. Each figure comes from a single run.
    const times = [scan, ...Object.values(readers)].map((read) => timeOf(() => read(html)));
    console.log([name.padEnd(34), ...times.map((ms, index) => ms.toFixed(0).padStart(names[index].length))].join("  "));
  }
} finally {
  rmSync(folder, { recursive: true });
}

async function loadReaders() {
  const modules = [
    "readers/dom-reader",
    "readers/json-ld-reader",
    "readers/open-graph-reader",
    "readers/page-state-reader",
    "readers/attachments",
    "collection/product-preflight",
  ];
  // The readers are TypeScript, so they are bundled into the temporary folder as modules that Node
  // can import. The project's own Vite config is left out.
  await build({
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    build: {
      outDir: folder,
      emptyOutDir: true,
      target: "es2023",
      minify: false,
      lib: {
        entry: modules.map((name) => `${PLUGIN}/${name}.ts`),
        formats: ["es"],
        // For a list of entries the name is the base name, so readers/dom-reader becomes
        // dom-reader.mjs, just what the import below asks for. Two entries with the same base name
        // would collide.
        fileName: (_, name) => `${name}.mjs`,
      },
    },
  });
  // Unpacked by position: the order has to match the list of modules, and of the last one only
  // preflightSnapshot is taken.
  const [dom, jsonLd, openGraph, state, attachments, { preflightSnapshot }] = await Promise.all(
    modules.map((name) => import(join(folder, `${basename(name)}.mjs`))),
  );
  // Fixes the address and leaves a function of the HTML alone, the shape in which the timing loop
  // calls each reader. So the same page can be read under two addresses.
  const collectFrom = (url) => (html) => preflightSnapshot({ url, html });
  return {
    page: (html) => dom.readDom(html, SHOP),
    "JSON-LD": (html) => jsonLd.readJsonLd(html, SHOP),
    preview: (html) => openGraph.readOpenGraph(html, SHOP),
    state: (html) => state.readState(html, SHOP),
    files: (html) => attachments.readAttachments(html, SHOP),
    "all together": collectFrom(SHOP),
    "for eBay": collectFrom("https://www.ebay.com/itm/123456789012"),
  };
}

function createPages() {
  // The script in each card holds a bare less-than sign and a tag within a string, neither of
  // which is markup. The number makes links and pictures differ from card to card.
  const card = (number) =>
    `<div class="card"><a href="/products/${number}"><img src="/i/${number}.jpg?width=200" alt="Cup ${number}"></a>` +
    `<p class="text">A cup that holds a lot of tea &amp; more</p><script>if (a < ${number}) show("<b>");</script></div>\n`;
  const product = { "@type": "Product", name: "Cup", offers: { price: "12.50", priceCurrency: "EUR" } };
  const jsonLd = (text) => `<script type="application/ld+json">${text}</script>`;
  const state = (text) => `<script>window.__NUXT__ = ${text}</script>`;
  // A level costs six characters, five to open it and one to close it: 416,666 levels make
  // 2,499,996 characters, plus the 1 in the middle.
  const nested = Math.floor(LENGTH / 6);
  return {
    "a shop's page": `${jsonLd(JSON.stringify(product))}<h1>Cup</h1>${fill(card)}`,
    "tags that never end": fill('<div class="price" '),
    "elements that are never closed": fill('<div class="price">'),
    "scripts that are never closed": fill("<script>"),
    "closing tags that never end": `<p class="price">${fill("</p")}`,
    "quotes that never end": `<img ${fill((number) => `a${number}="`)}>`,
    "a name without end": `<img ${fill("a")}>`,
    "nothing but brackets": fill("<"),
    "nothing but blanks": `<p class="price">USD${fill(" ")}</p>`,
    "a picture for every few letters": fill((number) => `<img src=${number}>`),
    "a picture in a million sizes": `<img alt="${"cup ".repeat(1000)}" srcset="${fill((number) => `${number},`)}">`,
    "a long text for many sizes": `<img alt="${fill("cup ")}" srcset="${fill((number) => `${number},`).slice(0, 1000)}">`,
    "a link for every few letters": fill((number) => `<a href=${number}.pdf>`),
    "a table without end": `<table><tr>${fill("<td>5")}</tr></table>`,
    "data full of pictures": `<script id="__NEXT_DATA__">{"name":"","price":1,"images":[${fill((number) => `"${number}.jpg",`)}""]}</script>`,
    "data full of empty records": jsonLd(`[${fill("{},")}{}]`),
    "data nested without end": jsonLd(`${'{"a":'.repeat(nested)}1${"}".repeat(nested)}`),
    "data that breaks off": jsonLd(fill('{"a":')),
    "texts that never end": state(`{a: '${fill("\\'")}}`),
    "code in the place of data": state(`{${fill("a: b(), ")}}`),
  };
}

function fill(piece) {
  let text = "";
  // Pieces are added whole, so the text can exceed LENGTH by less than one piece: pieces of five
  // characters meet it exactly after 500,000, pieces of six stop at 2,500,002. An empty piece
  // would never end the loop.
  for (let number = 0; text.length < LENGTH; number++) text += typeof piece === "string" ? piece : piece(number);
  return text;
}

function scan(text) {
  let brackets = 0;
  // 60 is the code of the less-than sign. Each character is looked at once, and nothing but a
  // count is kept.
  for (let index = 0; index < text.length; index++) if (text.charCodeAt(index) === 60) brackets++;
  return brackets;
}

/**
 * For synchronous work only: if the function returned a promise, just the time until it was handed
 * back would count.
 */
function timeOf(act) {
  const start = performance.now();
  act();
  return performance.now() - start;
}
