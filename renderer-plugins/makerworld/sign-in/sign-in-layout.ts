import { el } from "../../shared/element.ts";
import {
  createActions,
  createButton,
  createChoice,
  createField,
  createRow,
  createStatusLine,
} from "../drawer/drawer-controls.ts";
import type { MakerWorld } from "../makerworld.ts";
import { showPassword } from "./sign-in-form.ts";

/** The form's elements. Enter presses the step's button, which rests while an attempt is under way. */
export function createSignInForm(plugin: MakerWorld): HTMLElement {
  return el(
    "div",
    { id: "mwp-login-wrap", role: "group", ariaLabel: plugin._t("makerworld.loginBtn"), hidden: true },
    createAccountStep(plugin),
    createCodeStep(plugin),
  );
}

function createAccountStep(plugin: MakerWorld): HTMLElement {
  const t = plugin._t;
  const account = createField("mwp-email", t("makerworld.emailPlaceholder"));
  account.type = "email";
  account.addEventListener("input", () => plugin._onLoginAccountInput());
  const next = createButton("mwp-login-submit", t("makerworld.nextBtn"), () => plugin._doLogin(), PRIMARY);
  const password = createField("mwp-pw", t("makerworld.passwordPlaceholder"), () => next.click());
  password.type = "password";
  const togglePassword = () => showPassword(plugin, password.type === "password");
  return el(
    "div",
    { id: "mwp-step1", className: "mwp-step" },
    createRow(
      createChoice(
        createButton("mwp-region-gl", t("makerworld.regionGlobal"), () => plugin._setLoginRegion("global"), ACTIVE),
        createButton("mwp-region-cn", t("makerworld.regionChina"), () => plugin._setLoginRegion("china"), PLAIN),
      ),
      el("p", { id: "mwp-region-note", className: "hint" }, t("makerworld.regionNoteGlobal")),
    ),
    el(
      "div",
      { id: "mwp-login-methods", className: "mwp-row", hidden: true },
      createChoice(
        createButton("mwp-method-password", t("makerworld.passwordLogin"), () => plugin._setLoginMethod(), ACTIVE),
        createButton("mwp-method-sms", t("makerworld.smsLogin"), () => plugin._setLoginMethod("sms"), PLAIN),
      ),
      el("p", { className: "hint" }, t("makerworld.wechatUnavailable")),
    ),
    account,
    el(
      "div",
      { id: "mwp-password-field", className: "mwp-row" },
      password,
      createButton("mwp-toggle-pw", "👁", togglePassword, {
        label: t("makerworld.showPassword"),
        className: "icon-btn",
      }),
    ),
    el("div", { id: "mwp-proxy-field", hidden: true }, createField("mwp-proxy", t("makerworld.proxyPlaceholder"))),
    createStatusLine("mwp-status1"),
    createActions(
      createButton("mwp-sms-received", t("makerworld.smsAlreadyReceived"), () => plugin._confirmSmsReceived(), {
        hidden: true,
      }),
      createButton("mwp-login-cancel", t("common.cancel"), () => plugin._hideLoginForm()),
      next,
    ),
  );
}

function createCodeStep(plugin: MakerWorld): HTMLElement {
  const t = plugin._t;
  const confirm = createButton("mwp-login-verify", t("makerworld.confirmLoginBtn"), () => plugin._doVerify(), PRIMARY);
  const code = createField("mwp-code", "123456", () => confirm.click());
  Object.assign(code, { maxLength: 6, inputMode: "numeric", ariaLabel: null });
  code.setAttribute("aria-labelledby", "mwp-code-hint");
  return el(
    "div",
    { id: "mwp-step2", className: "mwp-step", hidden: true },
    el("p", { id: "mwp-code-hint" }, t("makerworld.enterCodeHint")),
    code,
    createStatusLine("mwp-status2"),
    createActions(
      createButton("mwp-login-back", t("makerworld.backBtn"), () => plugin._setLoginMethod(plugin._loginMethod)),
      confirm,
    ),
  );
}

const PRIMARY = { className: "btn btn-primary" };
const ACTIVE = { className: "active" };
const PLAIN = { className: "" };
