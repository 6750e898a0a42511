/**
 * What the shops of `stand-in-shops.ts` answer, by address, and their products. It holds only texts, so that tests of the
 * page can read it, too. Each product also has a picture on a host that no collector may ask, a broken one, a manual, and
 * links that only look like one.
 */
export const SHOP_PRODUCTS = {
  /** Its store hands out the product as data; the handle isn't plain English. */
  mug: "https://mug-works.myshopify.com/products/tasse-caf%C3%A9-%E6%9D%AF",
  /** A German page with JSON-LD; its store hands out no data. */
  lamp: "https://leuchtenwerk.myshopify.com/products/tischleuchte",
  /** The page is empty until its script draws what it holds. */
  filament: "https://spool-yard.myshopify.com/products/ocean-filament",
  /** Present variant data, and a description on a page of its own. */
  vase: "https://www.ebay.com/itm/100000000001",
  /** Older variant data. */
  hook: "https://www.ebay.com/itm/wall-hook/100000000002?hash=item1",
  /** The site asks whether a person is looking. */
  challenge: "https://www.ebay.com/itm/100000000003",
} as const;

/**
 * It is listed among the pictures that are there, so its host does answer: if it is missing from a
 * collection, that is the collector's choice and not a failed request.
 */
export const FOREIGN_PICTURE = "https://pictures.elsewhere.example/banner.png";

/**
 * The image list in `mugData` writes this prefix out again without "https:", so a change here has
 * to be made there, too.
 */
const CDN = "https://cdn.shopify.com/s/files/1/0001";
/**
 * The pages name small sizes such as s-l500, but `SHOP_PICTURES` has these pictures only as
 * s-l1600. A collector that asks for vase-1/s-l500.png as written gets a 404.
 */
const EBAY_PICTURES = "https://i.ebayimg.com/images/g";

/** Pictures and documents that are there. */
export const SHOP_PICTURES: readonly string[] = [
  ...["mug-red", "mug-blue", "mug-desk"].map((name) => `${CDN}/products/${name}.png`),
  ...["leuchte-1", "leuchte-2", "leuchte-3", "leuchte-4"].map((name) => `${CDN}/products/${name}.png`),
  ...["spool-1", "spool-2"].map((name) => `${CDN}/products/${name}.png`),
  ...["vase-1", "vase-2", "vase-red", "hook-1", "hook-oak"].map((name) => `${EBAY_PICTURES}/${name}/s-l1600.png`),
  FOREIGN_PICTURE,
];
/**
 * These have to match the relative links in the pages: "/files/care.pdf" on the mug's page leads
 * to the first one.
 */
export const SHOP_MANUALS: readonly string[] = [
  "https://mug-works.myshopify.com/files/care.pdf",
  "https://leuchtenwerk.myshopify.com/files/montage.pdf",
  "https://spool-yard.myshopify.com/files/settings.pdf",
  "https://www.ebay.com/files/vase.pdf",
  "https://www.ebay.com/files/hook.pdf",
];

/**
 * The first link leads to an HTML page that exists and the second back to the page itself, so
 * neither the word "guide" nor a successful answer makes a manual.
 */
const LOOK_ALIKES = `<a href="/pages/size-guide">Size guide</a> <a class="user-guide" href="#">Help</a>`;
const FOREIGN = `<img src="${FOREIGN_PICTURE}" alt="Banner">`;

/**
 * Prices are in cents: 1999 is the €19,99 of the page. No currency is given here, so it has to
 * come from elsewhere. The images lack a scheme while the variants' pictures have one, so the same
 * picture comes in two spellings. mug-gone is in no list of pictures and gets a 404.
 */
const mugData = {
  id: 7001,
  title: "Tasse Café 杯",
  handle: "tasse-café-杯",
  description: "<p>A mug for <b>small</b> kitchens.</p>",
  vendor: "Mug Works",
  type: "Mugs",
  product_type: "Mugs",
  tags: ["kitchen", "ceramic"],
  price: 1999,
  price_min: 1999,
  price_max: 2450,
  available: true,
  variants: [
    {
      id: 7101,
      title: "Red",
      option1: "Red",
      sku: "MUG-RED",
      price: 1999,
      weight: 350,
      available: true,
      featured_image: { src: `${CDN}/products/mug-red.png?v=1`, alt: "Red" },
    },
    {
      id: 7102,
      title: "Blue",
      option1: "Blue",
      sku: "MUG-BLUE",
      price: 2450,
      weight: 350,
      available: false,
      featured_image: { src: `${CDN}/products/mug-blue.png?v=1`, alt: "Blue" },
    },
  ],
  images: [
    `//cdn.shopify.com/s/files/1/0001/products/mug-red.png?v=1`,
    `//cdn.shopify.com/s/files/1/0001/products/mug-blue.png?v=1`,
    `//cdn.shopify.com/s/files/1/0001/products/mug-desk.png?v=1`,
    `//cdn.shopify.com/s/files/1/0001/products/mug-gone.png?v=1`,
    FOREIGN_PICTURE,
  ],
  options: [{ name: "Glaze", position: 1, values: ["Red", "Blue"] }],
};

const mugPage = `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Tasse Café 杯 – Mug Works</title>
<meta property="og:title" content="Tasse Café 杯"><meta property="og:image" content="${CDN}/products/mug-red.png?v=1">
</head><body><img src="/logo.svg" alt="Mug Works logo"><h1>Tasse Café 杯</h1><p class="price">€19,99</p>
<img src="${CDN}/products/mug-red.png?v=1&amp;width=400" alt="Red mug"> <img src="${CDN}/products/mug-gone.png?v=1" alt="Mug">
${FOREIGN} ${LOOK_ALIKES} <a href="/files/care.pdf">Care</a></body></html>`;

/**
 * The price is written the German way: "1.299,00" means 1299, not 1.299. The script in the
 * description is plain text in the data; if it were ever put into a page as markup and ran, the
 * changed title would show it. leuchte-weg is the picture that isn't there.
 */
const lampData = {
  "@context": "https://schema.org",
  "@type": "Product",
  name: "Tischleuchte Fächer",
  description: "Gedruckt aus 1,2 kg Holzfilament, mit Schalter <script>document.title = 'taken over'</script>",
  sku: "TL-1",
  brand: { "@type": "Brand", name: "Leuchtenwerk" },
  image: [1, 2, 3, 4]
    .map((number) => `${CDN}/products/leuchte-${number}.png`)
    .concat(`${CDN}/products/leuchte-weg.png`),
  offers: { "@type": "Offer", price: "1.299,00", priceCurrency: "EUR", availability: "https://schema.org/InStock" },
};

/**
 * Without the replacement, the `</script>` in the description would end the data block early. JSON
 * reads `<\/` as `</`, so the parsed text is unchanged. The old price stands before the current
 * one, so taking the first price on the page gives 1.499,00 instead of 1.299,00.
 */
const lampPage = `<!doctype html><html lang="de"><head><meta charset="utf-8"><title>Tischleuchte Fächer | Leuchtenwerk</title>
<script type="application/ld+json">${JSON.stringify(lampData).replaceAll("</", "<\\/")}</script></head>
<body><h1>Tischleuchte Fächer</h1><p class="old-price">statt 1.499,00 €</p><p class="price">1.299,00 €</p>
<table><tr><th>Höhe</th><td>42 cm</td></tr><tr><th>Fassung</th><td>E27</td></tr></table>
${FOREIGN} ${LOOK_ALIKES} <a href="/files/montage.pdf">Montage</a></body></html>`;

/**
 * Name and price are only in the script, at data[0].product, next to an empty cart. It is a
 * JavaScript object with bare keys and single quotes, so `JSON.parse` fails on it.
 */
const filamentPage = `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Spool Yard</title></head>
<body><div id="app"></div>${FOREIGN} ${LOOK_ALIKES} <a href="/files/settings.pdf">Settings</a>
<script>window.__NUXT__={layout:'shop',data:[{cart:{items:[]},product:{id:31,title:'Ocean Filament',sku:'PLA-OCEAN',
description:'One kilogram of PLA, 1.75 mm.',brand:{name:'Spool Yard'},price:24.5,currency:'USD',
variants:[{title:'1 kg',price:24.5},{title:'3 kg',price:68}],
images:['${CDN}/products/spool-1.png','${CDN}/products/spool-2.png','${CDN}/products/spool-gone.png']}}]};</script>
</body></html>`;

/**
 * The menus lead to the variations: Colour lists value 1, which is Blue and matches 502, which
 * costs 14.5. Size S matches both, so a combination is what its values have in common: Red and S
 * leave 501.
 */
const vaseVariants = {
  selectMenus: [
    { displayLabel: "Colour", menuItemValueIds: [0, 1] },
    { displayLabel: "Size", menuItemValueIds: [2] },
  ],
  menuItemMap: {
    0: { valueName: "Red", matchingVariationIds: [501], thumbnailUrl: `${EBAY_PICTURES}/vase-red/s-l64.png` },
    1: { valueName: "Blue", matchingVariationIds: [502] },
    2: { valueName: "S", matchingVariationIds: [501, 502] },
  },
  variationsMap: {
    501: { binModel: { price: { value: 12.99, currency: "USD" } }, quantityAvailable: 2 },
    502: { binModel: { price: { value: 14.5, currency: "USD" } }, quantityAvailable: 3 },
  },
};

/**
 * Labels and values are neighbours without a common parent, so only their order pairs them. The
 * variants are strict JSON, but inside a call, and have to be cut out of the script first.
 */
const vasePage = `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Spiral Vase | eBay</title></head>
<body><img src="/logo.png" alt="Logo"><nav><a href="/b/Home/11700/bn_1">Home</a> <a href="/b/Vases/101415/bn_2">Vases</a></nav>
<h1 class="x-item-title__mainTitle"><span>Spiral Vase</span></h1>
<div class="x-price-primary" data-testid="x-price-primary"><span>US $12.99</span></div>
<div class="ux-labels-values__labels"><span>Condition:</span></div>
<div class="ux-labels-values__values"><span>New: A brand-new, unused item</span></div>
<div class="ux-labels-values__labels"><span>Brand</span></div>
<div class="ux-labels-values__values"><span>Turn &amp; Print</span></div>
<img class="ux-image" src="${EBAY_PICTURES}/vase-1/s-l500.png?set=1" alt="Vase">
<img class="ux-image" src="${EBAY_PICTURES}/vase-2/s-l500.png" alt="Vase from above">
<img class="ux-image" src="${EBAY_PICTURES}/vase-gone/s-l500.png" alt="Vase">
${FOREIGN} ${LOOK_ALIKES} <a href="/files/vase.pdf">Care</a>
<script>run({"model":{"MSKU":${JSON.stringify(vaseVariants)}}});</script></body></html>`;

/**
 * The vase's page has no link to this text; what they share is the item number in the address. The
 * style rules and the box about other vases aren't part of the description.
 */
const vaseDescription = `<!doctype html><html><head><title>eBay</title><style>p { color: red }</style></head>
<body><p>Printed in one piece, watertight.</p><div class="tongtool-related">See our other vases</div></body></html>`;

/**
 * Here the variations point to the menu, the other way round from the vase: 601 has Wood 0, which
 * is Oak. As 0 is a valid key, a check for truth would lose it. Prices are texts with a decimal
 * comma, and Birch is sold out.
 */
const hookVariants = {
  menuItemMap: {
    0: { valueName: "Oak", thumbnailUrl: `${EBAY_PICTURES}/hook-oak/s-l64.png` },
    1: { valueName: "Birch" },
  },
  itemVariationsMap: {
    601: { traitValuesMap: { Wood: 0 }, price: "EUR 12,50", quantityAvailable: 4 },
    602: { traitValuesMap: { Wood: 1 }, price: "EUR 13,00", quantityAvailable: 0 },
  },
};

/**
 * The heading has words before the name, and the price stands both as "12.50" in an attribute and
 * as "EUR 12,50" in the text. The table mixes a property of the hook with shipping. Only the value
 * of `itmVarModel` is JSON; the object around it has a key in single quotes.
 */
const hookPage = `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Wall Hook | eBay</title></head>
<body><img src="/logo.png" alt="Logo"><h1 id="itemTitle">Details about  Wall Hook</h1><span id="prcIsum" itemprop="price" content="12.50">EUR 12,50</span>
<table><tr><td>Length:</td><td>8 cm</td></tr><tr><td>Shipping</td><td>Free</td></tr></table>
<img id="icImg" src="${EBAY_PICTURES}/hook-1/s-l300.png" alt="Wall hook">
<img class="img" src="${EBAY_PICTURES}/hook-gone/s-l300.png" alt="Wall hook">
${FOREIGN} ${LOOK_ALIKES} <a href="/files/hook.pdf">Mounting</a>
<script>var model = {'itmVarModel':${JSON.stringify(hookVariants)}};</script></body></html>`;

/**
 * It is sent with status 200 like a real product page, so only its content tells the two apart.
 */
const challengePage = `<!doctype html><html><head><title>Pardon Our Interruption...</title></head>
<body><h1>Pardon Our Interruption</h1><p>Are you a person?</p><img src="/ribbon.png"></body></html>`;

/**
 * All four shop hosts serve it as HTML at the address of the first look-alike link.
 */
const guidePage = "<!doctype html><title>Size guide</title><p>Measure twice.</p>";

/** Pages and data by address, without a query. */
export const SHOP_ANSWERS: Readonly<Record<string, string>> = {
  [SHOP_PRODUCTS.mug]: mugPage,
  [`${SHOP_PRODUCTS.mug}.js`]: JSON.stringify(mugData),
  [SHOP_PRODUCTS.lamp]: lampPage,
  [SHOP_PRODUCTS.filament]: filamentPage,
  [SHOP_PRODUCTS.vase]: vasePage,
  "https://itm.ebaydesc.com/itmdesc/100000000001": vaseDescription,
  "https://www.ebay.com/itm/wall-hook/100000000002": hookPage,
  [SHOP_PRODUCTS.challenge]: challengePage,
  ...Object.fromEntries(
    ["mug-works.myshopify.com", "leuchtenwerk.myshopify.com", "spool-yard.myshopify.com", "www.ebay.com"].map(
      (host) => [`https://${host}/pages/size-guide`, guidePage],
    ),
  ),
};
