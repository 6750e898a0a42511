import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";
import { createAssetLocalFileImplementation } from "./asset-local-file-implementation.ts";
import { createAssetObjectStore } from "./asset-object-store.ts";

const failures = fixedFailures("asset_local_store_composition", {
  invalid: "Asset local store composition configuration is invalid.",
});

/** A store of objects in a folder, which it makes when it first writes. Workers pass pictures on by their names in it. */
export function createAssetLocalStoreComposition(options: { rootDir: string }) {
  return orFail(failures.invalid, () => createAssetObjectStore(createAssetLocalFileImplementation(options)));
}
