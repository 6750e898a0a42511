/*
 * Checks the rules for describing an assistant's tool: what is refused and with which words, what
 * a stored description looks like, which risk counts, and which tools a plug-in may name. The
 * refused descriptions stand in a table, and each row goes through both the validator, which lists
 * problems, and the normalizer, which throws them joined into one message. Nothing is shared but a
 * small valid tool that the cases spread and change, so the tests can run in any order.
 */
import { expect, test } from "vitest";
import {
  effectiveRiskLevel,
  normalizePluginToolReference,
  normalizeToolSpec,
  validateToolSpec,
} from "./agent-tool-spec.ts";

/**
 * The spaces around both texts are there to be trimmed. With no effect named, the tool counts as
 * asset-write, whose least risk is L2.
 */
const TOOL = { name: " sort ", description: " Sorts " };

/**
 * Each list must be complete and in the validator's order, as it is compared whole. Without a
 * usable name, messages about other members say tool[?].
 */
const wrong: [what: string, tool: unknown, problems: string[]][] = [
  ["no tool at all", ["sort"], ["tool.name is required", "tool[?].description is required"]],
  ["a name with a namespace", { ...TOOL, name: "p:x" }, ["tool.name must match /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/"]],
  [
    "a risk below its effect's",
    { ...TOOL, effect: "network", riskLevel: "L1" },
    ["tool[sort].riskLevel cannot be lower than L3 for effect network"],
  ],
  [
    "a risk below that of the effect it doesn't name",
    { ...TOOL, riskLevel: "L0" },
    ["tool[sort].riskLevel cannot be lower than L2 for effect asset-write"],
  ],
  [
    "an unknown effect",
    { ...TOOL, effect: "magic", riskLevel: "L0" },
    ["tool[sort].effect must be one of: pure, asset-read, asset-write, network, physical"],
  ],
  [
    "wrong schemas and retries",
    { ...TOOL, parameters: [], retryPolicy: { maxAttempts: 2.5, backoffMs: 60_001 } },
    [
      "tool[sort].parameters must be a JSON Schema object",
      "tool[sort].retryPolicy.maxAttempts must be an integer from 1 to 5",
      "tool[sort].retryPolicy.backoffMs must be an integer from 0 to 60000",
    ],
  ],
  ["a retry policy that is false", { ...TOOL, retryPolicy: false }, ["tool[sort].retryPolicy must be an object"]],
];
test.each(wrong)("a tool with %s is refused", (_what, tool, problems) => {
  expect(validateToolSpec(tool)).toEqual(problems);
  expect(() => normalizeToolSpec(tool)).toThrow(`Invalid ToolSpec: ${problems.join("; ")}`);
});

test("a stored tool is complete, has its members in order and holds no code", () => {
  const spec = normalizeToolSpec({ ...TOOL, handler: () => {}, more: 1 }, { pluginId: "p", requireHandler: true });
  // Compared as text because toEqual would overlook the order of members, which is part of how a
  // description is stored. The handler and the unknown member `more` must be gone.
  expect(JSON.stringify(spec)).toBe(
    JSON.stringify({
      specVersion: 1,
      name: "p:sort",
      description: "Sorts",
      parameters: { type: "object", properties: {}, additionalProperties: true },
      outputSchema: null,
      effect: "asset-write",
      riskLevel: "L2",
      idempotency: "none",
      retryPolicy: { maxAttempts: 1, backoff: "fixed", backoffMs: 0 },
      assetScope: { mode: "none" },
      pluginId: "p",
      originalName: "sort",
    }),
  );
  expect(() => normalizeToolSpec(TOOL, { requireHandler: true })).toThrow("tool[sort].handler is required");
});

test("a stored tool never counts as less risky than its effect", () => {
  const levels: [effect: unknown, stored: unknown][] = [
    ["network", "L1"],
    ["pure", "L2"],
    ["pure", "L9"],
    [undefined, "L0"],
  ];
  // In turn: L1 is raised to the L3 of network; L2 stays, being above the L0 of pure; the unknown
  // L9 falls back to L0; and a missing effect counts as L2.
  expect(levels.map(([effect, stored]) => effectiveRiskLevel(effect, stored))).toEqual(["L3", "L2", "L0", "L2"]);
});

test("a plug-in can name its own tools only", () => {
  const own = { pluginId: "p", localName: "x", scopedName: "p:x" };
  // With or without the plug-in before it, and with spaces around it, the name leads to the same
  // tool.
  expect(["x", " p:x "].map((name) => normalizePluginToolReference("p", name))).toEqual([own, own]);
  // The three are refused at different steps: q is another plug-in; p:a:b loses its own p: and
  // leaves a:b, in which a colon isn't allowed; and a.b has a dot, which tool names may contain
  // but plug-in ids may not.
  const refused: [pluginId: string, name: string, message: string][] = [
    ["p", "q:x", 'Tool namespace does not belong to plugin "p": q:x'],
    ["p", "p:a:b", "Invalid tool name: a:b"],
    ["a.b", "x", "Invalid plugin id for tool namespace: a.b"],
  ];
  for (const [pluginId, name, message] of refused) {
    expect(() => normalizePluginToolReference(pluginId, name)).toThrow(message);
  }
});
