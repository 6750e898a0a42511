import { Failure } from "../../common/failure.ts";
import { safeJoin } from "../files/contained-path.ts";
import { type CostEstimate, calculateCost, type PriceOptions } from "./analysis/cost-estimate.ts";
import type { ModelAnalysis } from "./analysis/model-analysis.ts";
import { analyzeModel } from "./analysis/model-analyzer.ts";
import { runDrawingJob } from "./listing-jobs.ts";
import { type Library, type ModelSource, resolveFilePath, resolvePictureSource } from "./model-source.ts";
import type { ProductImage } from "./pictures/headless-product-renderer.ts";

export interface PricedModel {
  filePath: string;
  analysis: ModelAnalysis;
  cost: CostEstimate | null;
}

const MAX_BATCH = 20;

const noMesh = () => new Failure(404, "无法获取STL数据（模型不存在或3MF解析失败）");
const noMeshForView = () => new Failure(404, "无法获取STL数据");
const noView = () => new Failure(404, "渲染失败");
const noModelFile = () => new Failure(404, "无法定位模型文件");
const notAnalysable = () => new Failure(422, "模型解析失败");
const noModelIds = () => new Failure(400, "modelIds 数组必填");
const tooManyModels = () => new Failure(400, "单批最多20个模型，避免内存溢出");

/** The pictures of a model, written to the folder if there is one. */
export async function drawProduct(library: Library, source: ModelSource, outDir?: string): Promise<ProductImage[]> {
  const images = await drawPictures(library, source, outDir);
  if (!images) throw noMesh();
  return images;
}

/** The bytes of one picture; the first one when there is none of that label. */
export async function drawProductView(library: Library, source: ModelSource, label: string) {
  const path = resolvePictureSource(library, source);
  const picture = path && (await runDrawingJob("drawView", path, label));
  if (!picture) throw noMeshForView();
  if (picture === "no_picture") throw noView();
  return picture;
}

/** Draws one model after the other, each into a folder of its own. One that fails doesn't cost the others their pictures. */
export async function drawProducts(library: Library, modelIds: readonly unknown[] | undefined, outDir?: string) {
  if (!modelIds?.length) throw noModelIds();
  if (modelIds.length > MAX_BATCH) throw tooManyModels();
  const results: { modelId: unknown; count: number; images: ProductImage[]; error?: string }[] = [];
  for (const modelId of modelIds) results.push({ modelId, ...(await drawForBatch(String(modelId))) });
  const failed = results.filter(({ error }) => error !== undefined).length;
  return { total: results.length, success: results.length - failed, failed, results };

  async function drawForBatch(modelId: string) {
    try {
      const images = await drawPictures(library, { modelId }, outDir && safeJoin(outDir, modelId));
      return images ? { count: images.length, images } : { error: "STL数据获取失败", count: 0, images: [] };
    } catch (error) {
      return { error: (error as Error).message, count: 0, images: [] };
    }
  }
}

/** What printing a model takes and costs. */
export async function priceProduct(library: Library, source: ModelSource, prices: PriceOptions): Promise<PricedModel> {
  const filePath = resolveFilePath(library, source);
  if (!filePath) throw noModelFile();
  const analysis = await analyzeModel(filePath);
  if (!analysis) throw notAnalysable();
  return { filePath, analysis, cost: calculateCost(analysis, prices) };
}

/** Null when nothing can be drawn of the model. */
export async function drawPictures(
  library: Library,
  source: ModelSource,
  outDir?: string,
): Promise<ProductImage[] | null> {
  const path = resolvePictureSource(library, source);
  return path === null ? null : runDrawingJob("drawModel", path, outDir);
}
