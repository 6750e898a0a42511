import { readFileSync } from "node:fs";
import { extractStl } from "../threemf-stl.ts";
import { type ProductImage, renderProductImage, renderProductImages } from "./headless-product-renderer.ts";

/** The pictures of an STL or 3MF file; null when the file has no mesh. Takes long, like the next: call it in a thread. */
export async function drawModel(path: string, outDir?: string): Promise<ProductImage[] | null> {
  const stl = readStl(path);
  return stl && renderProductImages(stl, outDir);
}

/** One of them; null when the file has no mesh, "no_picture" when the mesh gives none. */
export async function drawView(path: string, label: string) {
  const stl = readStl(path);
  return stl && ((await renderProductImage(stl, label)) ?? "no_picture");
}

function readStl(path: string): Uint8Array | null {
  return /\.3mf$/i.test(path) ? extractStl(path, "[product-render] 3MF解析失败:") : readFileSync(path);
}
