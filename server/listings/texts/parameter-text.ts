import type { PricedModel } from "../product-listing.ts";
import type { Translation } from "./listing-tools.ts";

interface ListedProduct extends PricedModel {
  sku: string;
  originalName: string;
  displayName: string;
  translation: Translation;
}

const TRANSLATION_TIERS: Record<number, string> = { 1: "本地字典", 2: "Claude", 3: "通用处理" };

/** The figures of a listing as a seller reads them, one a line. */
export function describeParameters({ analysis, cost, translation, ...product }: ListedProduct): string {
  const { weight, dimensions, printTime, support, material, triangles } = analysis;
  const tier = translation.tier || 1;
  const lines = [
    `型号: ${product.sku}`,
    `原名: ${product.originalName}`,
    `中文名: ${product.displayName}`,
    `材料: ${material.type || "PLA"}`,
    `重量: 约${weight.grams || "?"}克 (${weight.accuracy || "估算"})`,
    dimensions && `尺寸: 长${dimensions.x} 宽${dimensions.y} 高${dimensions.z} mm`,
    printTime.human && `打印时长: ${printTime.human}`,
    `支撑: ${support.needed ? `需要(${support.level})` : "不需要"}`,
    `面数: ${triangles || "?"}`,
    `总成本: ¥${cost?.totalCost || "?"}`,
    `建议售价: ¥${cost?.suggestedPrice || "?"}`,
    `预估利润: ¥${cost?.profit || "?"}`,
    translation.brand && `品牌识别: ${translation.brand} (${translation.risk})`,
    `翻译来源: ${TRANSLATION_TIERS[tier] ?? tier}`,
    `生成时间: ${new Date().toISOString()}`,
  ];
  return lines.filter(Boolean).join("\n");
}
