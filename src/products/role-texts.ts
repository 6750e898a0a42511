/*
 * Turns the role of a product's image, video or document into its label in the current language.
 */
import type { ProductMediaRole } from "../../common/product/product-media.ts";
import { type TextKey, translateKey } from "../shell/i18n.ts";

/**
 * Typed over the whole set of roles, so a role added to the type fails to compile until it has a
 * label here.
 */
const LABELS: Readonly<Record<ProductMediaRole, TextKey>> = {
  main_image: "productPreview.role.mainImage",
  gallery_image: "productPreview.role.galleryImage",
  detail_image: "productPreview.role.detailImage",
  white_background: "productPreview.role.whiteBackgroundImage",
  lifestyle_image: "productPreview.role.lifestyleImage",
  size_chart: "productPreview.role.sizeChart",
  variant_image: "productPreview.role.variantImage",
  packaging_image: "productPreview.role.packagingImage",
  instruction_image: "productPreview.role.instructionImage",
  video: "productPreview.role.shortVideo",
  document: "productPreview.role.document",
};

/**
 * Looks the text up on each call, so the label follows the language in use at that time.
 */
export function mediaRoleLabel(role: ProductMediaRole): string {
  return translateKey(LABELS[role]);
}
