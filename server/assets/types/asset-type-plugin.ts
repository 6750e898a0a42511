/** Knows files of one kind, and who shows and analyses them. */
export interface IAssetTypePlugin {
  id: string;
  name: string;
  label?: string;
  icon?: string;
  /** The first one is what `detect` reports. */
  assetTypes: string[];
  extensions: string[];
  mimeTypes?: string[];
  previewAdapters?: string[];
  analysisWorkers?: string[];
  /** How sure the plug-in is that it knows the file, from 0 to 1. */
  detect?: (filename: string, mimeType: string) => number;
}
