import { apiClient } from "../../shell/api.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { onLanguageChanged, translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { createPageDialog, disableDuring } from "../../shell/overlays/page-dialog.ts";
import { type AutonomySetting, builtinAgentTools, POLICY_SETTINGS, riskNames } from "./autonomy-rules.ts";
import { createMemoryWeights } from "./memory-weights.ts";

let panel: ReturnType<typeof createAutonomyPanel> | null = null;

/** Binds the button behind which the user says what the assistant may do without asking. */
export function initAutonomySettings(): void {
  byId("open-autonomy-settings-btn")?.addEventListener("click", openAutonomyPanel);
  onLanguageChanged(() => {
    panel?.discard();
    panel = null;
  });
}

function openAutonomyPanel(): void {
  panel ??= createAutonomyPanel();
  panel.open();
}

function createAutonomyPanel() {
  const builtin = el("div", {});
  const custom = el("div", {});
  const message = el("p", { role: "status" });
  const weights = createMemoryWeights();
  const title = el("h2", { id: "autonomy-title" }, translate("autonomySettings.title"));
  const closeTitle = translate("common.close");
  const close = el("button", { type: "button", className: "icon-btn", title: closeTitle }, icon("x"));
  const box = el(
    "div",
    { className: "dialog autonomy-card", role: "dialog", "aria-modal": "true", "aria-labelledby": title.id },
    el("div", { className: "dialog-head" }, title, close),
    el(
      "div",
      { className: "dialog-body scroll" },
      el("p", { className: "hint" }, translate("autonomySettings.desc")),
      el("section", {}, el("h3", { className: "title" }, translate("autonomySettings.builtinToolsTitle")), builtin),
      el(
        "section",
        {},
        el("h3", { className: "title" }, translate("autonomySettings.customRulesTitle")),
        custom,
        newRule(),
        message,
      ),
      weights.root,
    ),
  );
  const overlay = el("div", { className: "overlay", hidden: true }, box);
  document.body.append(overlay);
  const dialog = createPageDialog(overlay);
  close.addEventListener("click", dialog.close);
  return { open, discard };

  function open(): void {
    dialog.open(close);
    say("");
    weights.restoreMemoryWeights();
    void loadPolicySettings();
  }

  function discard(): void {
    dialog.close();
    overlay.remove();
  }

  async function loadPolicySettings(): Promise<void> {
    const settings = await apiClient.get<AutonomySetting[]>(POLICY_SETTINGS).catch((): AutonomySetting[] => []);
    builtin.replaceChildren(...builtinAgentTools.map((known) => builtinRow(known, settings)));
    const own = settings.filter(({ tool_pattern }) => !builtinAgentTools.some(({ tool }) => tool === tool_pattern));
    const none = el("p", { className: "hint" }, translate("autonomySettings.noCustomRules"));
    custom.replaceChildren(...(own.length > 0 ? own.map(customRow) : [none]));
  }

  function builtinRow(known: (typeof builtinAgentTools)[number], settings: readonly AutonomySetting[]): HTMLElement {
    const { tool, label } = known;
    const rule = settings.find(({ tool_pattern, scope }) => tool_pattern === tool && scope === "global");
    const riskLevel = rule?.risk_level ?? known.riskLevel;
    const name = el("span", {}, translate(label), " ", el("code", {}, tool));
    return el("div", { className: "set-row" }, name, el("span", { className: "gap" }), riskBadge(riskLevel), consent());

    function consent(): HTMLElement {
      if (riskLevel === "L2") return autoApproveBox(tool, rule?.auto_approve === 1);
      const textKey = riskLevel === "L3" ? "autonomySettings.alwaysConfirm" : "autonomySettings.autoLabel";
      return el("span", { className: "consent hint" }, translate(textKey));
    }
  }

  function autoApproveBox(tool: string, isApproved: boolean): HTMLElement {
    const box = el("input", { type: "checkbox", checked: isApproved });
    box.addEventListener("change", async () => {
      const wanted = box.checked;
      box.disabled = true; // two changes at once could be stored in the wrong order
      try {
        await saveRule(tool, "L2", wanted);
        say("");
      } catch (error) {
        box.checked = !wanted;
        sayFailed(error);
      }
      box.disabled = false;
      box.focus();
    });
    return el("label", { className: "consent check-row" }, box, translate("autonomySettings.autoApprove"));
  }

  function customRow({ id, tool_pattern, risk_level, scope, auto_approve }: AutonomySetting): HTMLElement {
    const consentKey = auto_approve ? "autonomySettings.autoLabel" : "autonomySettings.manualLabel";
    const remove = el(
      "button",
      { type: "button", className: "btn btn-small" },
      translate("autonomySettings.deleteBtn"),
    );
    remove.addEventListener("click", async () => {
      try {
        await apiClient.delete(`${POLICY_SETTINGS}/${encodeURIComponent(id)}`);
        await loadPolicySettings();
      } catch (error) {
        sayFailed(error);
      }
    });
    return el(
      "div",
      { className: "set-row" },
      el("code", { className: "cut" }, tool_pattern),
      el("span", { className: "gap" }),
      riskBadge(risk_level),
      el("span", { className: "state plain" }, scope),
      el("span", { className: auto_approve ? "tone-ok" : "tone-quiet" }, translate(consentKey)),
      remove,
    );
  }

  function newRule(): HTMLElement {
    const placeholder = translate("autonomySettings.patternPlaceholder");
    const pattern = el("input", { className: "field", type: "text", placeholder, "aria-label": placeholder });
    const levels = Object.entries(riskNames).map(([value, label]) => el("option", { value }, translate(label)));
    const level = el("select", { "aria-label": translate("autonomySettings.riskLabel") }, ...levels);
    level.value = "L2";
    const isAuto = el("input", { type: "checkbox" });
    const add = el("button", { type: "button", className: "btn" }, translate("autonomySettings.addRuleBtn"));
    add.addEventListener("click", () => void disableDuring(add, addPolicyRule));
    return el(
      "div",
      { className: "new-rule" },
      pattern,
      el("span", { className: "select boxed" }, level, icon("chevron-down", 14)),
      el("label", { className: "check-row" }, isAuto, translate("autonomySettings.autoApprove")),
      add,
    );

    async function addPolicyRule(): Promise<void> {
      const name = pattern.value.trim();
      if (!name) {
        say(translate("autonomySettings.enterToolName"), "danger");
        return;
      }
      try {
        await saveRule(name, level.value, isAuto.checked);
        if (pattern.value.trim() === name) pattern.value = ""; // else the next one is being typed
        say(translate("autonomySettings.savedMsg"), "ok");
        await loadPolicySettings();
      } catch (error) {
        sayFailed(error);
      }
    }
  }

  function sayFailed(error: unknown): void {
    say(`${translate("autonomySettings.saveFailedPrefix")}${errorMessage(error)}`, "danger");
  }

  function say(text: string, tone: "ok" | "danger" = "ok"): void {
    message.textContent = text;
    message.className = `tone-${tone}`;
  }
}

function saveRule(tool_pattern: string, risk_level: string, isAutoApproved: boolean): Promise<unknown> {
  return apiClient.put(POLICY_SETTINGS, {
    tool_pattern,
    risk_level,
    auto_approve: isAutoApproved ? 1 : 0,
    scope: "global",
  });
}

function riskBadge(level: string): HTMLElement {
  const name = riskNames[level];
  return el("span", { className: "risk-badge", "data-risk": level }, name ? translate(name) : level);
}
