/*
 * Describes the assistant's tools and connects them with the plug-in's cloud methods. Registration
 * pairs each description with the handler of the same name; the handler turns loose arguments into
 * a text, a region and numbers within bounds, then calls the same search, design or favourites
 * method that other code can call on the plug-in. The plug-in keeps the names of registered tools,
 * so that registering again adds only those still absent.
 */
import { recordOrEmpty } from "../../common/exact-record.ts";
import { type Lifecycle, type MakerWorld, PAGE, type SearchSort } from "./makerworld.ts";

type ToolOperations = Pick<Lifecycle, "_registerAgentTools" | "_toolRegion" | "_toolLimit" | "_toolOffset">;

/**
 * These bounds serve twice: the numbers stand in the schemas, and the handlers apply all three
 * again to whatever arrives.
 */
const MAX_QUERY_LENGTH = 200;
const MAX_LIMIT = 100;
const MAX_OFFSET = 100_000;
const SORTS: readonly SearchSort[] = ["likeCount", "downloadCount", "publishTime"];

const REGION = { type: "string", enum: ["global", "china"] };
const LIMIT = { type: "integer", minimum: 1, maximum: MAX_LIMIT };
const OFFSET = { type: "integer", minimum: 0, maximum: MAX_OFFSET };

const READ_ONLY = {
  effect: "pure",
  riskLevel: "L0",
  idempotency: "supported",
  retryPolicy: { maxAttempts: 2, backoff: "exponential", backoffMs: 500 },
};

/**
 * What the assistant can ask of MakerWorld. The manifest lists the same tools and has to change with them: once the
 * plug-in has started, the program goes by the manifest.
 */
export const MAKERWORLD_AGENT_TOOL_SPECS = Object.freeze([
  {
    name: "search",
    description: "Search MakerWorld designs without changing the local library.",
    ...READ_ONLY,
    parameters: {
      type: "object",
      additionalProperties: false,
      properties: {
        query: { type: "string", description: "Search keywords." },
        region: REGION,
        limit: LIMIT,
        offset: OFFSET,
        sort: { type: "string", enum: SORTS },
      },
    },
    outputSchema: {
      type: "object",
      properties: {
        list: { type: "array" },
        total: { type: "number" },
        offset: { type: "number" },
        limit: { type: "number" },
      },
      required: ["list", "total"],
    },
  },
  {
    name: "get_design",
    description: "Get read-only details for one MakerWorld design.",
    ...READ_ONLY,
    parameters: {
      type: "object",
      additionalProperties: false,
      properties: { id: { type: "string", description: "MakerWorld design ID." }, region: REGION },
      required: ["id"],
    },
    outputSchema: {
      type: "object",
      properties: {
        id: { type: "string" },
        modelId: { type: "string" },
        title: { type: "string" },
        cover: { type: ["string", "null"] },
        tags: { type: "array" },
        instances: { type: "array" },
      },
      required: ["id", "title"],
    },
  },
  {
    name: "list_favorites",
    description: "List the signed-in MakerWorld user favorites without changing them.",
    ...READ_ONLY,
    parameters: {
      type: "object",
      additionalProperties: false,
      properties: { region: REGION, limit: LIMIT, offset: OFFSET },
    },
    outputSchema: {
      type: "object",
      properties: { list: { type: "array" }, total: { type: "number" } },
      required: ["list", "total"],
    },
  },
] as const);

/**
 * The union of the literal names, which `as const` preserves. It makes the handler table below
 * fail to compile when a tool is added without its handler.
 */
type ToolName = (typeof MAKERWORLD_AGENT_TOOL_SPECS)[number]["name"];

/** The tools only read. They neither open the drawer nor touch the library. */
const handlers: Record<ToolName, (plugin: MakerWorld, args: Readonly<Record<string, unknown>>) => Promise<unknown>> = {
  // The text is trimmed before it is cut, so spaces in front take nothing from the 200 characters.
  // An unknown order falls back to likes instead of failing.
  search: (plugin, { query, region, limit, offset, sort }) =>
    plugin._makerWorldSearch(textOf(query).slice(0, MAX_QUERY_LENGTH), {
      region: plugin._toolRegion(region),
      limit: plugin._toolLimit(limit, PAGE),
      offset: plugin._toolOffset(offset),
      sort: SORTS.find((known) => known === sort) ?? "likeCount",
    }),

  async get_design(plugin, { id, region }) {
    const designId = textOf(id);
    // Checked before the region and before any request. A number is fine as an id, as `textOf`
    // makes "5" of 5.
    if (!designId) throw new Error("MakerWorld design id is required");
    return plugin._makerWorldDesign(designId, { region: plugin._toolRegion(region) });
  },

  list_favorites: (plugin, { region, limit, offset }) =>
    plugin._makerWorldFavorites({
      region: plugin._toolRegion(region),
      limit: plugin._toolLimit(limit, 100),
      offset: plugin._toolOffset(offset),
    }),
};

export const agentTools: ToolOperations & ThisType<MakerWorld> = {
  async _registerAgentTools() {
    const { agent } = this._api;
    if (!agent?.registerTool) return;
    for (const spec of MAKERWORLD_AGENT_TOOL_SPECS) {
      // Lets a second call go on where an earlier one stopped, without registering a tool twice.
      if (this._agentToolNames.includes(spec.name)) continue;
      // Being async, the wrapper turns an error that `_toolRegion` throws at once into a rejected
      // promise. The arrow function keeps `this` as the plug-in.
      const handler = async (args: unknown) => handlers[spec.name](this, recordOrEmpty(args));
      await agent.registerTool({ ...spec, handler });
      // Noted only after the host has accepted the tool, so one that failed is tried again by the
      // next call.
      this._agentToolNames.push(spec.name);
    }
  },

  _toolRegion(region) {
    if (region === undefined || region === null || region === "") return this._activeRegion();
    // An unknown region is refused rather than replaced, or the assistant would take results from
    // one region for those of another.
    if (region !== "global" && region !== "china") throw new Error(`Unsupported MakerWorld region: ${region}`);
    return region;
  },

  // With a fallback of 48, 250 gives 100, 2.9 gives 2 and "many" gives 48. The fallback stands in
  // for what is no number, not for a number out of range.
  _toolLimit: (value, fallback) => clampInteger(value, 1, MAX_LIMIT) ?? fallback,
  _toolOffset: (value) => clampInteger(value, 0, MAX_OFFSET) ?? 0,
};

function textOf(value: unknown): string {
  return String(value ?? "").trim();
}

/** Null for what is no number. */
function clampInteger(value: unknown, least: number, most: number): number | null {
  // `Number` also reads numeric texts, so "7" counts as 7. Infinity is not finite and gives null
  // like a word does, instead of the maximum.
  const number = Number(value);
  return Number.isFinite(number) ? Math.min(Math.max(Math.floor(number), least), most) : null;
}
