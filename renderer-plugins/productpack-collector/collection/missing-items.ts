import type { ProductPackRecord } from "./product-pack.ts";

/** Something that a product lacks: the end of the key of the text that says so, and what the text takes in. */
interface MissingItem {
  key: string;
  args?: number[];
}

const LEAST_GALLERY_IMAGES = 3;

export function buildMissingItems(productPack: Partial<ProductPackRecord>): MissingItem[] {
  const { title, description, sku, price, media = [], logistics = {} } = productPack;
  const countRole = (role: string) => media.filter((item) => item.role === role).length;
  const galleryImages = countRole("gallery_image");
  const items: [isMissing: boolean, item: MissingItem][] = [
    [!title, { key: "missingTitle" }],
    [!description, { key: "missingDescription" }],
    [countRole("main_image") === 0, { key: "missingMainImage" }],
    [galleryImages < LEAST_GALLERY_IMAGES, { key: "missingGallery", args: [galleryImages] }],
    [(price ?? null) === null, { key: "missingPrice" }],
    [!sku, { key: "missingSku" }],
    [!(logistics.weightG || logistics.dimensions || logistics.shipsFrom), { key: "missingLogistics" }],
  ];
  return items.filter(([isMissing]) => isMissing).map(([, item]) => item);
}
