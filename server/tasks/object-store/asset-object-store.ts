import { type Check, exactRecord, oneOf, RefusedValue, text } from "../../../common/exact-record.ts";
import { fixedFailures, orFail } from "../../../common/fixed-failures.ts";

/** Bytes of one kind. Nobody looks whether they are what they say. */
export interface AssetObject {
  readonly mediaType: MediaType;
  readonly bytes: Uint8Array;
}

export interface StoredAssetObject extends AssetObject {
  readonly assetId: string;
}

/** Where objects are kept. */
export interface AssetStorage {
  /** Answers the name by which the object is found again. */
  write(object: AssetObject): Promise<string>;
  read(request: { readonly assetId: string }): Promise<StoredAssetObject>;
}

export type MediaType = (typeof MEDIA_TYPES)[number];

export const OBJECT_FORMAT_VERSION = "0.1.0";
export const MEDIA_TYPES = Object.freeze(["image/png", "image/jpeg", "image/webp", "application/json"] as const);
export const MAX_OBJECT_BYTES = 16 * 1024 * 1024;

const failures = fixedFailures("asset_object_store", {
  write_failed: "Asset object store write failed.",
  read_failed: "Asset object store read failed.",
});

const assetId = text({ maxLength: 128, pattern: /^[A-Za-z0-9][A-Za-z0-9._-]*$/ });
/** A copy: what others do with their bytes meanwhile changes nothing. */
const copiedBytes: Check<Uint8Array> = (value) => {
  if (!(value instanceof Uint8Array) || value.length < 1 || value.length > MAX_OBJECT_BYTES) throw new RefusedValue();
  return Uint8Array.from(value);
};
const objectMembers = { mediaType: oneOf(...MEDIA_TYPES), bytes: copiedBytes };
const readObject = exactRecord<AssetObject>(objectMembers);
const readRequest = exactRecord({ assetId });
const readStoredObject = exactRecord<StoredAssetObject>({ assetId, ...objectMembers });

/** Keeps small objects under names that follow from what they hold. */
export function createAssetObjectStore(storage: AssetStorage) {
  return Object.freeze({ write, read, metadata });

  async function write(object: AssetObject): Promise<string> {
    return orFail(failures.write_failed, async () => assetId(await storage.write(readObject(object))));
  }

  async function read(request: { assetId: string }): Promise<StoredAssetObject> {
    return orFail(failures.read_failed, async () => {
      const { assetId } = readRequest(request);
      const object = readStoredObject(await storage.read({ assetId }));
      if (object.assetId !== assetId) throw new RefusedValue();
      return object;
    });
  }

  function metadata() {
    return Object.freeze({ version: OBJECT_FORMAT_VERSION, maxBytes: MAX_OBJECT_BYTES, mediaTypes: MEDIA_TYPES });
  }
}
