import type { PreviewKind } from "../../common/format-capabilities.ts";
import {
  formatEntries,
  formatForName,
  type HandlerRegistration,
  type HandlerRegistry,
  handlerForFormat,
  type RouteField,
  registryMatchesFormats,
} from "../shell/assets/format-registry.ts";

/**
 * Says who serves each 3D format, and refuses to work when that isn't exactly what the table of formats asks for.
 * A handler counts only as it was registered: one that was put in its place later is never called.
 */
export function createCheckedHandlers<Handler>(field: RouteField) {
  const registry = new Map<string, HandlerRegistration<Handler>>();
  const approved = new Map<string, HandlerRegistration<Handler>>();
  return { registry, register, isValid, find };

  function register(route: PreviewKind, extension: string, handler: Handler): void {
    if (registry.has(extension)) throw new Error(`duplicate_${field}_handler`);
    const registration = Object.freeze({ route, handler });
    registry.set(extension, registration);
    approved.set(extension, registration);
  }

  function isValid(candidates: HandlerRegistry<Handler> = registry): boolean {
    return registryMatchesFormats(formatEntries, candidates, field, ({ extension }, { route, handler }) => {
      const own = approved.get(extension);
      return own?.route === route && own.handler === handler;
    });
  }

  function find(extension: string, candidates: HandlerRegistry<Handler> = registry): Handler | null {
    const entry = formatForName(extension);
    if (!entry || entry[field] === "none" || !isValid(candidates)) return null;
    return handlerForFormat(entry, candidates, field) ?? null;
  }
}
