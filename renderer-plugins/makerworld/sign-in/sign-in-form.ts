import {
  markActive,
  REGION_IDS,
  setEnabled,
  setHidden,
  setText,
  setValue,
  showStatus,
} from "../drawer/drawer-elements.ts";
import type { MakerWorld, SignIn } from "../makerworld.ts";

type SignInForm = Pick<
  SignIn,
  | "_showLoginForm"
  | "_hideLoginForm"
  | "_setLoginRegion"
  | "_setLoginMethod"
  | "_clearSmsAttempt"
  | "_onLoginAccountInput"
  | "_refreshSmsButton"
>;

const FOCUS_DELAY_MS = 50;

/** The form in the drawer: which region it is for, how one signs in, and which step is shown. */
export const signInForm: SignInForm & ThisType<MakerWorld> = {
  /** Without a drawer there is no form: whoever needs an account says so in another way, too. */
  _showLoginForm(region) {
    if (!this._panel) return;
    setHidden(this, "mwp-login-wrap", false);
    showPassword(this, false);
    this._setLoginRegion(region);
    focusSoon(this, "mwp-email");
  },

  _hideLoginForm() {
    // A button that waits has lost the focus to the page.
    const focused = document.activeElement;
    const hadFocus = focused === document.body || this._q("mwp-login-wrap")?.contains(focused);
    this._clearSmsAttempt();
    setHidden(this, "mwp-login-wrap", true);
    if (hadFocus) this._q(`mwp-${REGION_IDS[this._loginRegion]}-btn`)?.focus();
  },

  _setLoginRegion(region) {
    const isChina = region === "china";
    this._loginRegion = region;
    markActive(this._q("mwp-region-gl"), !isChina);
    markActive(this._q("mwp-region-cn"), isChina);
    setText(this, "mwp-region-note", this._t(isChina ? "makerworld.regionNoteChina" : "makerworld.regionNoteGlobal"));
    setHidden(this, "mwp-proxy-field", isChina);
    setHidden(this, "mwp-login-methods", !isChina);
    const account = this._q<HTMLInputElement>("mwp-email");
    if (account) {
      account.value = "";
      account.type = isChina ? "tel" : "email";
      account.placeholder = this._t(isChina ? "makerworld.phonePlaceholder" : "makerworld.emailPlaceholder");
      account.ariaLabel = account.placeholder;
    }
    this._setLoginMethod("password");
  },

  _setLoginMethod(method) {
    this._clearSmsAttempt();
    this._loginMethod = this._loginRegion === "china" && method === "sms" ? "sms" : "password";
    const isSms = isSmsForm(this);
    setHidden(this, "mwp-password-field", isSms);
    markActive(this._q("mwp-method-password"), !isSms);
    markActive(this._q("mwp-method-sms"), isSms);
    showStep(this, "mwp-step1");
    setText(this, "mwp-code-hint", this._t(isSms ? "makerworld.enterSmsCodeHint" : "makerworld.enterCodeHint"));
    if (isSms) this._smsTimer = setInterval(() => this._refreshSmsButton(), 1000);
    this._refreshSmsButton();
  },

  /** Ends every attempt to sign in, by whatever way: it saves nothing and shows nothing any more. */
  _clearSmsAttempt() {
    this._smsGeneration = (this._smsGeneration ?? 0) + 1;
    if (this._pendingSms) showStep(this, "mwp-step1"); // its code can't be entered any more
    this._pendingSms = null;
    this._smsUnconfirmed = null;
    clearInterval(this._smsTimer ?? undefined);
    this._smsTimer = null;
    setValue(this, "mwp-code", "");
    setValue(this, "mwp-pw", "");
    showStatus(this, "mwp-status1", "");
    showStatus(this, "mwp-status2", "");
    freeButton(this._q("mwp-login-submit")); // whatever the attempt still waits for
    freeButton(this._q("mwp-login-verify"));
    this._refreshSmsButton();
  },

  /** The code that was sent belongs to the number that stood there. */
  _onLoginAccountInput() {
    if (isSmsForm(this)) this._setLoginMethod("sms");
  },

  /** A form that was left open has no timer, which would free its button again: whoever presses it too early is told so. */
  _refreshSmsButton() {
    setHidden(this, "mwp-sms-received", !this._canConfirmSmsReceived(this._smsUnconfirmed));
    const isCounting = Boolean(this._smsTimer);
    const seconds = isCounting ? secondsUntilNextSms(this) : 0;
    const label = this._t(isSmsForm(this) ? "makerworld.sendSms" : "makerworld.nextBtn");
    setText(this, "mwp-login-submit", seconds > 0 ? this._t("makerworld.smsRetryIn", seconds) : label);
    const submit = this._q<HTMLButtonElement>("mwp-login-submit");
    if (submit && !holders.has(submit)) setEnabled(submit, seconds === 0 && !(isCounting && this._smsSending));
  },
};

/** Once a session couldn't be put back, nobody signs in any more. Answers whether that is so, and tells it. */
export function tellIfStopped(plugin: MakerWorld, statusId: string): boolean {
  if (!plugin._authStorageFault) return false;
  showStatus(plugin, statusId, plugin._t("makerworld.authRecoveryRequired"), "error");
  plugin._updateAuthUI(); // no region counts as signed in now
  return true;
}

export function isSmsForm({ _loginRegion, _loginMethod }: MakerWorld): boolean {
  return _loginRegion === "china" && _loginMethod === "sms";
}

export function secondsUntilNextSms({ _smsNextSendAt = 0 }: MakerWorld): number {
  return Math.max(0, Math.ceil((_smsNextSendAt - performance.now()) / 1000));
}

export function showCodeStep(plugin: MakerWorld): void {
  showStep(plugin, "mwp-step2");
  setValue(plugin, "mwp-code", "");
  showStatus(plugin, "mwp-status2", "");
  focusSoon(plugin, "mwp-code");
}

function showStep(plugin: MakerWorld, shown: "mwp-step1" | "mwp-step2"): void {
  for (const step of ["mwp-step1", "mwp-step2"]) setHidden(plugin, step, step !== shown);
}

export function showPassword(plugin: MakerWorld, isShown: boolean): void {
  const field = plugin._q<HTMLInputElement>("mwp-pw");
  if (field) field.type = isShown ? "text" : "password";
  const button = plugin._q("mwp-toggle-pw");
  if (!button) return;
  button.textContent = isShown ? "🙈" : "👁";
  button.ariaPressed = String(isShown);
}

/** By then the form may have been left: what is hidden takes no focus. */
function focusSoon(plugin: MakerWorld, id: string): void {
  setTimeout(() => plugin._q(id)?.focus(), FOCUS_DELAY_MS);
}

/** The buttons that wait for an attempt, each with that attempt. */
const holders = new WeakMap<HTMLButtonElement, object>();

/** Disables a button for an attempt. Answers how to end that; false when the button was no longer the attempt's. */
export function holdButton(button: HTMLButtonElement | null): () => boolean {
  if (!button) return () => false;
  const attempt = {};
  holders.set(button, attempt);
  setEnabled(button, false);
  return () => {
    if (holders.get(button) !== attempt) return false;
    freeButton(button);
    return true;
  };
}

function freeButton(button: HTMLButtonElement | null): void {
  if (button) holders.delete(button);
  setEnabled(button, true);
}
