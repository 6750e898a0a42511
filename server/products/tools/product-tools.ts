import { isPlainRecord, type UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { firstText, textOf } from "../../../common/product/loose-values.ts";
import type { BuiltinTool } from "../../assistant/tools/builtin-tool.ts";
import { namingAssistant } from "../../assistant/tools/builtin-tools.ts";
import { BOOLEAN, RECORD, schemaOf, TEXT, TEXTS, textsOf } from "../../assistant/tools/tool-arguments.ts";
import { answeringRefusals, Refusal } from "../../assistant/tools/tool-refusal.ts";
import { type ProductCoverLibrary, setProductCover } from "./product-cover.ts";
import { createProduct, type ProductCreationLibrary } from "./product-creation.ts";
import { type ProductUpdateLibrary, updateProduct } from "./product-update.ts";

const LINKED_ASSETS = { ...TEXTS, description: "要关联的子素材资产 ID 列表" };

/** What assistants, plug-ins and the page itself change products with. */
export function createProductTools(
  library: ProductUpdateLibrary & ProductCreationLibrary & ProductCoverLibrary,
): Record<string, BuiltinTool> {
  const ofAssistant = namingAssistant(library);
  return answeringRefusals({
    "asset.product.upsert_metadata": {
      description: "将资产标记为商品资料（assetType→product），合并写入 properties，并可关联子素材到 asset_edges",
      parameters: schemaOf(
        {
          assetId: { ...TEXT, description: "目标资产 ID" },
          metadata: { ...RECORD, description: "商品资料字段，合并到 properties_json" },
          clearFields: { ...TEXTS, description: "显式清除的可选商品字段白名单" },
          expectedVersion: { type: "integer", minimum: 1, description: "乐观并发控制所需的当前资产版本" },
          linkedAssetIds: LINKED_ASSETS,
          relation: { ...TEXT, description: "边关系类型，默认 product_asset" },
        },
        ["assetId"],
      ),
      run({ assetId, metadata, clearFields, expectedVersion, linkedAssetIds, relation }, actor) {
        const update = {
          metadata: readMetadata(metadata),
          clearFields: textsOf(clearFields),
          expectedVersion,
          linkedAssetIds: textsOf(linkedAssetIds),
          relation: firstText(relation) ?? "product_asset",
        };
        return { ok: true, ...updateProduct(ofAssistant, requireText("assetId", assetId), update, actor) };
      },
    },
    "asset.product.create_package": {
      description: "从选中素材创建商品资料资产（assetType=product），通过 asset_edges 建立 product_asset 关联",
      parameters: {
        ...schemaOf({
          title: { ...TEXT, description: '商品标题，留空则用"未命名商品包"' },
          sku: TEXT,
          platform: { ...TEXT, description: "manual|etsy|ebay|amazon|shopify|tiktok|other" },
          sourceUrl: TEXT,
          metadata: { ...RECORD, description: "额外字段：brand/shopName/category/price/currency/stock/notes" },
          linkedAssetIds: LINKED_ASSETS,
        }),
        required: [],
      },
      run({ title, sku, platform, sourceUrl, metadata, linkedAssetIds }, actor) {
        const product = {
          title: textOf(title),
          sku: textOf(sku),
          platform: firstText(platform) ?? "manual",
          sourceUrl: textOf(sourceUrl),
          metadata: readMetadata(metadata),
          linkedAssetIds: textsOf(linkedAssetIds),
        };
        return { ok: true, ...createProduct(ofAssistant, product, actor) };
      },
    },
    "asset.product.set_cover_from_file": {
      description: "Set a ProductPack asset cover from one of its downloaded image files.",
      parameters: schemaOf(
        {
          assetId: { ...TEXT, description: "Target ProductPack asset ID" },
          localName: { ...TEXT, description: "Downloaded local image filename attached to the ProductPack" },
          replace: { ...BOOLEAN, description: "Replace an existing cover; defaults to false" },
        },
        ["assetId", "localName"],
      ),
      async run({ assetId, localName, replace }, actor) {
        const request = {
          assetId: requireText("assetId", assetId),
          localName: requireText("localName", localName),
          replace: Boolean(replace),
        };
        return { ok: true, ...(await setProductCover(library, request, actor)) };
      },
    },
  });
}

function requireText(name: string, value: unknown): string {
  const text = textOf(value);
  if (!text) throw new Refusal(`${name} required`);
  return text;
}

function readMetadata(metadata: unknown = {}): UnknownRecord {
  if (!isPlainRecord(metadata)) throw new Failure(400, "metadata must be an object.");
  return metadata;
}
