import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import { findDescribedFiles } from "../../common/product/described-files.ts";
import { assetKindFromName, type ProductFileKind } from "../../common/product/file-kinds.ts";
import { decidePictureRoles, kindOfFile } from "../../common/product/picture-roles.ts";
import type { ProductMediaItem, ProductMediaRole } from "../../common/product/product-media.ts";
import { type ProductPackRecord, readProductRecord } from "../../common/product/product-record.ts";
import { filePreviewUrl, isLocalFile } from "../detail/asset-files.ts";
import { assetCoverUrl } from "../shell/assets/asset-addresses.ts";
import type { Asset } from "../shell/assets/library-records.ts";

/** A product with everything that belongs to it. */
export interface Product {
  asset: Asset;
  record: ProductPackRecord;
  linkedAssets: readonly Asset[];
  /** Its own, then those of the linked assets. Each linked picture has one, wherever it lies. */
  files: readonly ProductFile[];
}

export interface ProductFile {
  /** Whose file it is: the product itself, or a linked asset. */
  asset: Asset;
  file: AssetFileEntry;
  kind: ProductFileKind;
  /** Where the page can see it; null for a picture that browsers can't show and that has no cover. */
  url: string | null;
  /** Of pictures, videos and documents. */
  role?: ProductMediaRole;
  /** What the product says of it. */
  item?: ProductMediaItem;
}

export function toProduct(asset: Asset, linkedAssets: readonly Asset[]): Product {
  const record = readProductRecord(asset);
  const owned = [...localFilesOf(asset), ...linkedAssets.flatMap(filesOfLinked)].map((owner) => {
    const { name, localName } = owner.file;
    return { ...owner, assetId: owner.asset.id, name, localName };
  });
  const described = findDescribedFiles(asset.id, record.media ?? [], owned);
  const itemOf = new Map([...described].map(([item, file]) => [file, item]));
  const found = owned.map((one) => {
    const { asset, file, kind, url } = one;
    const item = itemOf.get(one);
    const isUnshownPicture = kind !== "image" && kindOfFile(file, item) === "image";
    return { asset, file, item, ...(isUnshownPicture ? { kind: "image" as const, url: null } : { kind, url }) };
  });
  const pictures = found.filter(({ kind }) => kind === "image");
  const pictureRoles = decidePictureRoles(pictures.map(({ file, item }) => ({ ...file, item })));
  const roleOf = new Map(pictures.map((picture, index) => [picture, pictureRoles[index]]));
  const files = found.map((one) => ({ ...one, role: roleOf.get(one) ?? ROLES_BY_KIND[one.kind] }));
  return { asset, record, linkedAssets, files };
}

type OwnedFile = Pick<ProductFile, "asset" | "file" | "kind" | "url">;

function localFilesOf(asset: Asset): OwnedFile[] {
  return (asset.files ?? [])
    .filter(isLocalFile)
    .map((file) => ({ asset, file, kind: assetKindFromName(file.localName), url: filePreviewUrl(asset, file) }));
}

/** A picture that was left where it lay, or that browsers can't show, is seen by its asset's cover. */
function filesOfLinked(asset: Asset): OwnedFile[] {
  const files = localFilesOf(asset);
  if (asset.assetType !== "image" || files.some(({ kind }) => kind === "image")) return files;
  const file = files[0]?.file ?? asset.files?.[0] ?? { name: asset.name };
  return [{ asset, file, kind: "image", url: assetCoverUrl(asset) }, ...files.slice(1)];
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
