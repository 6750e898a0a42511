// Brings a picture from an object store, or takes one in and prints its name. The stages of the worker program that
// translates pictures start this, since they can't wait for a promise.
import { buffer } from "node:stream/consumers";
import { createAssetLocalStoreComposition } from "../dist/server/tasks/object-store/asset-local-store-composition.js";

const [, , rootDir, assetId] = process.argv;
const store = createAssetLocalStoreComposition({ rootDir });
const answer = assetId
  ? (await store.read({ assetId })).bytes
  : await store.write({ mediaType: "image/png", bytes: await buffer(process.stdin) });
process.stdout.write(answer);
