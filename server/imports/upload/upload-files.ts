import { Failure } from "../../../common/failure.ts";
import { isExecutable } from "../../assets/files/executable-types.ts";
import { assetImportItemKey } from "./asset-import-records.ts";
import {
  ASSET_IMPORT_MAX_TOTAL_BYTES,
  type AssetImportRequest,
  decodeAssetImportData,
} from "./asset-import-request.ts";

/** A file that came with a request, and the unit of the plan that it belongs to. */
export interface UploadedFile {
  itemId: string;
  index: number;
  filename: string;
  content: Buffer;
  description: string | null;
}

/** The bytes of an upload. One file that can't be taken refuses them all, before anything is written. */
export function readUploadedFiles({ mode, files }: AssetImportRequest): UploadedFile[] {
  const uploaded = files.map(({ filename, data, description }, index) => ({
    itemId: assetImportItemKey(mode, index),
    index,
    filename,
    content: decodeAssetImportData(data, index),
    description,
  }));
  const totalBytes = uploaded.reduce((sum, { content }) => sum + content.length, 0);
  if (totalBytes > ASSET_IMPORT_MAX_TOTAL_BYTES) {
    throw new Failure(400, "The import batch exceeds the 200 MiB total limit.");
  }
  if (uploaded.some(({ filename }) => isExecutable(filename))) {
    throw new Failure(400, "Executable file types are not allowed.");
  }
  return uploaded;
}
