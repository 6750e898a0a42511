/** The card of an asset in the library; none when it isn't listed, or scrolled away. */
export function findCard(assetId: string): HTMLElement | null {
  return document.querySelector(`#card-grid .asset-card[data-id="${CSS.escape(assetId)}"]`);
}
