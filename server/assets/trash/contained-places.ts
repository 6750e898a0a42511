import { dirname } from "node:path";
import type { OwnedTarget } from "../../files/owned-path-operations.ts";
import { pathOfPlace } from "../places/asset-places.ts";

/** Answers what tells whether a place lies in a folder that is among the places. */
export function createFolderSearch(places: readonly OwnedTarget[]): (place: OwnedTarget) => boolean {
  const folders = new Set(places.filter(({ recursive }) => recursive).map(pathOfPlace));
  return (place) => {
    for (let path = pathOfPlace(place); path !== dirname(path); path = dirname(path)) {
      if (folders.has(dirname(path))) return true;
    }
    return false;
  };
}
