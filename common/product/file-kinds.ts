const IMAGE = /\.(?:avif|bmp|gif|jpe?g|png|webp)$/i;
const VIDEO = /\.(?:avi|m4v|mkv|mov|mp4|webm)$/i;
const DOCUMENT = /\.(?:csv|docx?|html?|md|pdf|rtf|txt|xlsx?)$/i;

/** The first that a name fits tells its kind. */
const KINDS = [
  ["image", IMAGE],
  ["video", VIDEO],
  ["spreadsheet", /\.(?:csv|xlsx?|tsv)$/i],
  ["document", DOCUMENT],
  ["3d_model", /\.(?:3mf|amf|blend|fbx|glb|gltf|obj|ply|step|stl|usd[az]?)$/i],
  ["archive", /\.(?:7z|rar|tar|tgz|zip)$/i],
] as const;

export type ProductFileKind = (typeof KINDS)[number][0] | "data";

/** What a file is to a product, which knows fewer formats than the library does. */
export function assetKindFromName(name: string): ProductFileKind {
  return KINDS.find(([, pattern]) => pattern.test(name))?.[0] ?? "data";
}

export function isImageName(name: string): boolean {
  return IMAGE.test(name);
}

export function isVideoName(name: string): boolean {
  return VIDEO.test(name);
}

export function isDocumentName(name: string): boolean {
  return DOCUMENT.test(name);
}
