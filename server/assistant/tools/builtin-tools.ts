import { isPlainRecord } from "../../../common/exact-record.ts";
import type { EmitEvent } from "../../core/event-bus.ts";
import { type AssetToolLibrary, createAssetTools } from "./asset-tools.ts";
import type { BuiltinTool } from "./builtin-tool.ts";
import { createLibraryTools, type LibraryToolLibrary } from "./library-tools.ts";

export function createBuiltinTools(library: LibraryToolLibrary & AssetToolLibrary): Record<string, BuiltinTool> {
  const ofAssistant = namingAssistant(library);
  return { ...createLibraryTools(ofAssistant), ...createAssetTools(ofAssistant) };
}

/** Whoever had it done, events name the assistant. Work in the background goes on naming itself. */
export function namingAssistant<Library extends { emitEvent: EmitEvent }>(library: Library): Library {
  return {
    ...library,
    emitEvent: (type, actor, ...rest) =>
      library.emitEvent(type, isPlainRecord(actor) ? { ...actor, type: "agent" } : actor, ...rest),
  };
}
