import { type DetailAdapter, registerDetailAdapter } from "../detail/panel/detail-adapters.ts";
import { onAssetRefreshed } from "../detail/shown-asset.ts";
import { standBy } from "../shell/app-context.ts";
import { currentLanguage, onLanguageChanged, translate } from "../shell/i18n.ts";
import { isShown } from "../shell/overlays/visibility.ts";
import { type CardApp, createProductCard } from "./card/product-card.ts";

let app: CardApp = standBy;
/** The product that the detail panel shows. */
let card: ReturnType<typeof createProductCard> | null = null;

/** Has the detail panel show products with a card of their own. */
export function initProductDetail(given: CardApp): void {
  app = given;
  registerDetailAdapter(productDetailAdapter);
  onAssetRefreshed((asset) => card?.productId === asset.id && card.refresh(asset));
  onLanguageChanged(() => card && isShown(card.root) && app.openDetail(card.productId));
}

const productDetailAdapter: DetailAdapter = {
  id: "product",
  label: translate("productPreview.moduleTitle"),
  priority: 100,
  canHandle: ({ assetType }) => assetType === "product",
  canLeave: () => !card?.isSaving() && confirmDroppingEdits(),
  render(container, asset) {
    if (card?.productId === asset.id && !confirmReplacement()) {
      card.show(asset);
      return;
    }
    closeCard();
    card = createProductCard(asset.id, app);
    container.append(card.root);
    card.show(asset);
    card.openTabs();
  },
  destroy: closeCard,
};

/**
 * Whether the card gives way to a new one: it speaks another language, or can't save its edits any more. Then the user is
 * asked whether these may go.
 */
function confirmReplacement(): boolean {
  if (card?.isOutdated()) return confirmDroppingEdits();
  return card?.language !== currentLanguage() && !card?.hasUnsaved();
}

/** Asks the user, when there are edits to lose. */
function confirmDroppingEdits(): boolean {
  return !card?.hasUnsaved() || confirm(translate("productPreview.unsavedConfirm"));
}

function closeCard(): void {
  card?.stop();
  card = null;
}
