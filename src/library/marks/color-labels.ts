/** The colours that an asset can be marked with, in the order in which every row of swatches shows them. */
export const colorLabels = [
  { key: "red", hex: "#ff5f57", textKey: "colorLabel.red" },
  { key: "orange", hex: "#ff9f43", textKey: "colorLabel.orange" },
  { key: "yellow", hex: "#f5c518", textKey: "colorLabel.yellow" },
  { key: "green", hex: "#34c759", textKey: "colorLabel.green" },
  { key: "blue", hex: "#4e9ff5", textKey: "colorLabel.blue" },
  { key: "purple", hex: "#a78bfa", textKey: "colorLabel.purple" },
  { key: "gray", hex: "#8b93a7", textKey: "colorLabel.gray" },
] as const;

export function colorLabelHex(key: string | null | undefined): string | null {
  return colorLabels.find((label) => label.key === key)?.hex ?? null;
}
