import { findDescribedFiles } from "../../common/product/described-files.ts";
import { assetKindFromName, type ProductFileKind } from "../../common/product/file-kinds.ts";
import {
  guessMediaRole,
  normalizeMediaRole,
  type ProductMediaItem,
  type ProductMediaRole,
} from "../../common/product/product-media.ts";
import { type ProductPackRecord, readProductRecord } from "../../common/product/product-record.ts";
import { isLocalFile, type LocalFile } from "../detail/asset-files.ts";
import type { Asset } from "../shell/assets/library-records.ts";

/** A product with everything that belongs to it. */
export interface Product {
  asset: Asset;
  record: ProductPackRecord;
  linkedAssets: readonly Asset[];
  /** Its own, then those of the linked assets. */
  files: readonly ProductFile[];
}

export interface ProductFile {
  /** Whose file it is: the product itself, or a linked asset. */
  asset: Asset;
  file: LocalFile;
  kind: ProductFileKind;
  /** Of pictures, videos and documents. */
  role?: ProductMediaRole;
  /** What the product says of it. */
  item?: ProductMediaItem;
}

export function toProduct(asset: Asset, linkedAssets: readonly Asset[]): Product {
  const record = readProductRecord(asset);
  const owned = [asset, ...linkedAssets].flatMap((owner) =>
    (owner.files ?? []).filter(isLocalFile).map((file) => {
      const { name, localName } = file;
      return { assetId: owner.id, name, localName, asset: owner, file };
    }),
  );
  const described = findDescribedFiles(asset.id, record.media ?? [], owned);
  const itemOf = new Map([...described].map(([item, file]) => [file, item]));
  let pictureCount = 0;
  const files = owned.map((owner) => {
    const { asset, file, localName } = owner;
    const kind = assetKindFromName(localName);
    const item = itemOf.get(owner);
    const role = kind === "image" ? roleOfPicture(file, item, pictureCount++) : ROLES_BY_KIND[kind];
    return { asset, file, kind, role, item };
  });
  return { asset, record, linkedAssets, files };
}

export function picturesOf({ files }: Product): ProductFile[] {
  return files.filter(({ kind }) => kind === "image");
}

export function countRole({ files }: Product, wanted: ProductMediaRole): number {
  return files.filter(({ role }) => role === wanted).length;
}

/** A picture that the user has made a document is none for a shop. */
export function countPictures(product: Product): number {
  return picturesOf(product).filter(({ role }) => role !== "document" && role !== "video").length;
}

/** Without a main picture, the first one stands for the product. */
export function findMainPicture(product: Product): ProductFile | undefined {
  const pictures = picturesOf(product);
  return pictures.find(({ role }) => role === "main_image") ?? pictures[0];
}

const ROLES_BY_KIND: Partial<Record<ProductFileKind, ProductMediaRole>> = { video: "video", document: "document" };

function roleOfPicture(file: LocalFile, item: ProductMediaItem | undefined, position: number): ProductMediaRole {
  if (item) return item.role;
  if (file.role) return normalizeMediaRole(file.role);
  const guessed = guessMediaRole(file.localName, position);
  if (guessed !== "document") return guessed;
  return position === 0 ? "main_image" : "gallery_image"; // such as "texture.png", which has "text" in its name
}
