import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** Creating a product package, by hand or with the product collector. */
export const productPackage = {
  "productPackage.descriptionLabel": ["Product Description", "商品描述"],
  "productPackage.sourcePlatformLabel": ["Source Platform", "来源平台"],
  "productPackage.sourcePlatformPh": ["e.g. etsy / amazon", "如 taobao / etsy"],
  "productPackage.tagsLabel": ["Tags", "标签"],
  "productPackage.weightLabel": ["Weight(g)", "重量(g)"],
  "productPackage.dimensionsLabel": ["Dimensions", "尺寸"],
  "productPackage.shipsFromLabel": ["Ships From", "发货地"],
  "productPackage.attributesLabel": ["Attributes", "属性"],
  "productPackage.platformGroup.overseas": ["Overseas", "海外平台"],
  "productPackage.platformGroup.cn": ["China", "中国平台"],
  "productPackage.willLinkCount": [
    (count: Count) => `Will link ${counted(count, "selected asset")}`,
    (count: Count) => `将关联 ${grouped(count)} 个已选素材`,
  ],
  "productPackage.noSelectionHint": [
    "No assets selected — an empty product package will be created",
    "未选中素材，将创建空商品包",
  ],
  "productPackage.createdToast": [
    (linked: string) => `Product package created${linked}`,
    (linked: string) => `商品包已创建${linked}`,
  ],
  "productPackage.linkedCountSuffix": [
    (count: Count) => `, linked ${counted(count, "asset")}`,
    (count: Count) => `，已关联 ${grouped(count)} 个素材`,
  ],
  "productPackage.createFailed": ["Failed to create", "创建失败"],

  "productpackCollector.panel.preflightSummary": [
    (site: string, pageType: string, confidence: Count) => `${site} · ${pageType} · ${confidence}% confidence`,
    (site: string, pageType: string, confidence: Count) => `${site} · ${pageType} · 识别置信度 ${confidence}%`,
  ],
  "productpackCollector.panel.created": [
    (assetId: string) => `ProductPack created: ${assetId}`,
    (assetId: string) => `商品包已创建：${assetId}`,
  ],
  "productpackCollector.missing.missingGallery": [
    (count: Count) => `More gallery images needed: ${grouped(count)}/3`,
    (count: Count) => `图库不足：${grouped(count)}/3`,
  ],
} satisfies Texts;
