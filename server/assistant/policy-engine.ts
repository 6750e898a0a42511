import type { Database } from "better-sqlite3";
import { BUILTIN_TOOL_RISK, effectiveRiskLevel, type ToolRiskLevel } from "../../common/agent-tool-spec.ts";
import { readPluginToolSpec } from "../plugins/tool-registry.ts";

/** A call that somebody wants to make. */
interface ToolAction {
  tool: string;
  args: unknown;
}

/** "auto" runs at once, "propose" is offered to the user, "approve" needs the user's yes. */
type ActionMode = "auto" | "propose" | "approve";

interface ActionDecision {
  tool: string;
  riskLevel: ToolRiskLevel;
  mode: ActionMode;
  /** Whether the user lets the tool run without being asked; that counts for L2 only. */
  autoGrant: boolean;
}

export interface PolicyDecision {
  mode: "EXECUTE" | "PROPOSE" | "APPROVE";
  /** The highest among the actions. */
  maxRisk: ToolRiskLevel;
  /** One for each action, in their order. */
  decisions: ActionDecision[];
  requiredApprovals: (ToolAction & { riskLevel: ToolRiskLevel })[];
}

/** A rule of the user's for one tool or, as "*", for all. */
export interface AutonomySetting {
  id: string;
  tool_pattern: string;
  risk_level: string;
  auto_approve: number;
  scope: string;
  updated_at: number;
}

/**
 * Decides what the assistant may do by itself: reading and new things always, changes that can be taken back when the
 * user has allowed it, and the rest never.
 */
export class PolicyEngine {
  readonly #db: Database;

  constructor(db: Database) {
    this.#db = db;
  }

  /** A tool that nobody has described counts as a change that can be taken back. */
  getRiskLevel(tool: string): ToolRiskLevel {
    if (Object.hasOwn(BUILTIN_TOOL_RISK, tool)) return BUILTIN_TOOL_RISK[tool]!;
    const spec = readPluginToolSpec(this.#db, tool);
    return effectiveRiskLevel(spec?.effect, spec?.riskLevel);
  }

  /** The rule for the tool itself comes before the one for all. Rules of other scopes never apply. */
  getAutonomySetting(tool: string, scope = "global"): AutonomySetting | undefined {
    return this.#db
      .prepare<object, AutonomySetting>(`
        SELECT * FROM user_autonomy_settings
        WHERE scope = :scope AND tool_pattern IN (:tool, '*')
        ORDER BY tool_pattern = :tool DESC
        LIMIT 1
      `)
      .get({ tool, scope });
  }

  evaluate(actions: readonly ToolAction[], { scope }: { scope?: string } = {}): PolicyDecision {
    const decisions = actions.map(({ tool }) => this.#decide(tool, scope || "global"));
    const modes = decisions.map(({ mode }) => mode);
    const risks = decisions.map(({ riskLevel }) => riskLevel);
    return {
      mode: modes.includes("approve") ? "APPROVE" : modes.includes("propose") ? "PROPOSE" : "EXECUTE",
      maxRisk: risks.sort().at(-1) ?? "L0",
      decisions,
      requiredApprovals: actions.flatMap(({ tool, args }, index) => {
        const { mode, riskLevel } = decisions[index]!;
        return mode === "approve" ? [{ tool, args, riskLevel }] : [];
      }),
    };
  }

  #decide(tool: string, scope: string): ActionDecision {
    const riskLevel = this.getRiskLevel(tool);
    const autoGrant = this.getAutonomySetting(tool, scope)?.auto_approve === 1;
    const modes = { L0: "auto", L1: "auto", L2: autoGrant ? "auto" : "propose", L3: "approve" } as const;
    return { tool, riskLevel, mode: modes[riskLevel], autoGrant };
  }
}
