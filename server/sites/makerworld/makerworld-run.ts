import type { EventActor } from "../../../common/asset-events.ts";
import type { ImportRunStore } from "../../imports/import-run-store.ts";
import { beginSiteRun } from "../site-run.ts";
import type { WantedDesign } from "./design.ts";

/** Whom events and files name: the browser extension that these imports serve. */
export const EXTENSION = { type: "extension", id: "makerworld-grabber" };
export const FILE_ACTOR = "makerworld-extension";

export function beginMakerWorldRun(
  importRunStore: ImportRunStore,
  { designId }: WantedDesign,
  { title, actor, targetAssetId }: { title: string; actor?: EventActor; targetAssetId?: string },
) {
  return beginSiteRun(importRunStore, {
    entrypoint: "makerworld-legacy",
    key: `makerworld:${designId}`,
    displayName: title || `MakerWorld ${designId}`,
    actor,
    targetAssetId,
  });
}
