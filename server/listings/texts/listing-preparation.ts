import { basename, dirname, join, parse } from "node:path";
import { replaceFile } from "../../files/replace-file.ts";
import type { PriceOptions } from "../analysis/cost-estimate.ts";
import type { Library, ModelSource } from "../model-source.ts";
import { drawPictures, priceProduct } from "../product-listing.ts";
import { composeTexts } from "./listing-copy.ts";
import type { ListingTools } from "./listing-tools.ts";
import { describeParameters } from "./parameter-text.ts";

interface ListingRequest extends ModelSource {
  prices: PriceOptions;
  /** Without it the listing gets a folder of its own below the data folder. */
  outDir?: string;
  sku?: string;
  originalName?: string;
  useLLM: unknown;
  withImages: boolean;
}

const OUTPUT_FOLDER = "xianyu-output";
const MAX_NAME_LENGTH = 30;

const noChineseName = () => new Error("The xianyu-lister plugin gave no Chinese name.");

/** A whole listing: figures, price, texts and pictures. With pictures, all of it is also written to a folder. */
export async function prepareListing(
  library: Library & { DATA_DIR: string },
  tools: ListingTools,
  request: ListingRequest,
) {
  const priced = await priceProduct(library, request, request.prices);
  const originalName = request.originalName || nameModel(library, request, priced.filePath);
  const translation = await tools.translateAsync(originalName, { useLLM: request.useLLM });
  const displayName = translation.chinese ?? "";
  if (!displayName && request.withImages) throw noChineseName(); // the folder is named after it
  const sku = request.sku || `AUTO-${Date.now().toString(36)}`;
  const { cost, analysis } = priced;
  const { material, weight, dimensions, printTime, support, triangles } = analysis;
  const facts = { sku, name: displayName, material: material.type, weight: weight.grams };
  const texts = composeTexts(tools, { ...facts, dimensions, printTime, support, triangles, cost });
  const product = { sku, originalName, displayName, translation, ...priced };
  return { ...product, ...texts, images: request.withImages ? await writeListing() : null };

  async function writeListing() {
    const folder = request.outDir || join(library.DATA_DIR, OUTPUT_FOLDER, folderName(sku, displayName));
    const images = await drawPictures(library, request, folder);
    if (images?.length) {
      storeTexts(folder, {
        "标题.txt": texts.title,
        "描述.txt": texts.description,
        "参数.txt": describeParameters(product),
      });
    }
    return images;
  }
}

/** A model of the library has a name; another is called after its folder, unless it lies at the root of a drive. */
function nameModel({ db }: Library, source: ModelSource, filePath: string): string {
  if (source.filePath) return basename(dirname(filePath)) || parse(filePath).name;
  return db.prepare<[string], string>("SELECT name FROM models WHERE id = ?").pluck().get(source.modelId!)!;
}

function folderName(sku: string, displayName: string): string {
  return `${withoutPathSigns(sku)}_${withoutPathSigns(displayName).slice(0, MAX_NAME_LENGTH)}`;
}

function withoutPathSigns(text: string): string {
  return text.replace(/[<>:"/\\|?*]/g, "_");
}

/** The answer holds the texts, too, so a listing without their files is still one. */
function storeTexts(folder: string, files: Readonly<Record<string, string>>): void {
  try {
    for (const [name, text] of Object.entries(files)) replaceFile(join(folder, name), text);
  } catch (error) {
    console.warn("[product-render] 文案写入失败:", (error as Error).message);
  }
}
