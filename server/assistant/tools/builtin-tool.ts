import type { EventActor } from "../../../common/asset-events.ts";
import type { UnknownRecord } from "../../../common/exact-record.ts";

/** A tool that the server runs itself. How risky it is stands in `BUILTIN_TOOL_RISK`. */
export interface BuiltinTool {
  description: string;
  /** What outside agents are told; the tool's name when it is left out. */
  inEnglish?: string;
  /** What the planner is told; the tool's name when it is left out. */
  forPlanner?: string;
  /** The members of the answer that later steps of a plan can use; unknown when left out. */
  outputs?: readonly string[];
  /** A JSON schema of the arguments. It tells callers what to send; nobody checks them against it. */
  parameters: object;
  /** Whether the program that serves outside assistants offers the tool, too. */
  mcpExposed?: true;
  /**
   * Throws, or answers `{ ok: false, error }` when the call came in vain. The arguments can be anything. `actor` has had
   * it done.
   */
  run(args: UnknownRecord, actor: EventActor): unknown;
}

/** By their names, in the order in which they are listed. */
export type BuiltinTools = ReadonlyMap<string, BuiltinTool>;
