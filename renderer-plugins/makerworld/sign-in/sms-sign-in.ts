import { API_BASE } from "../addresses.ts";
import { askUserService, userServicePath } from "../cloud/user-service.ts";
import { readValue, setValue, showStatus } from "../drawer/drawer-elements.ts";
import type { AuthRejection, MakerWorld, MakerWorldSession, SignIn } from "../makerworld.ts";
import { holdButton, isSmsForm, secondsUntilNextSms, showCodeStep, tellIfStopped } from "./sign-in-form.ts";

type SmsSignIn = Pick<
  SignIn,
  | "_sendSmsCode"
  | "_requestSmsCode"
  | "_canConfirmSmsReceived"
  | "_confirmSmsReceived"
  | "_openSmsCodeEntry"
  | "_verifySmsCode"
>;

/** Between two messages, whether or not the first one came. It says nothing about how long a code is valid. */
const RESEND_MS = 60_000;
/** For so long a code may be entered that was perhaps sent. */
const CONFIRMABLE_MS = 120_000;
const MAX_RECEIPT_LENGTH = 4096;
const CHALLENGE_WORDS = /<|captcha|challenge|验证|校验|人机/i;

const REJECTION_REASONS: Readonly<Record<AuthRejection, string>> = {
  AUTH_SHAPE: "makerworld.authReasonShape",
  AUTH_TYPES: "makerworld.authReasonTypes",
  AUTH_REJECTED: "makerworld.authReasonRejected",
  AUTH_CHALLENGE: "makerworld.authReasonChallenge",
  AUTH_TOKEN_MISSING: "makerworld.authReasonTokenMissing",
  AUTH_TOKEN_INVALID: "makerworld.authReasonTokenInvalid",
  AUTH_UNCLASSIFIED: "makerworld.authReasonUnclassified",
};

/** Signing in to China with a code that comes to the user's phone. */
export const smsSignIn: SmsSignIn & ThisType<MakerWorld> = {
  async _sendSmsCode() {
    const tell = (key: string, tone?: "busy" | "error") => showStatus(this, "mwp-status1", this._t(key), tone);
    const phone = readValue(this, "mwp-email").trim();
    if (!/^1[3-9]\d{9}$/.test(phone)) {
      tell("makerworld.invalidPhone", "error");
      return;
    }
    if (this._smsSending || secondsUntilNextSms(this) > 0) {
      tell("makerworld.smsCooldown", "error");
      return;
    }
    const generation = this._smsGeneration ?? 0;
    const startedAt = performance.now();
    const attempt = { phone, generation, startedAt, settled: false, eligible: false, used: false };
    const isCurrent = () => !this._deactivating && this._smsGeneration === generation && isSmsForm(this);
    this._smsUnconfirmed = attempt;
    this._smsSending = true;
    this._smsNextSendAt = startedAt + RESEND_MS;
    this._refreshSmsButton();
    tell("makerworld.sendingSms", "busy");
    try {
      const receipt = await this._requestSmsCode(phone);
      if (!isCurrent()) return;
      if (receipt === "acknowledged") this._openSmsCodeEntry({ phone, region: "china", generation });
      else if (receipt === "rejected") tell("makerworld.authChallengeRequired", "error");
      else {
        attempt.eligible = true;
        tell("makerworld.smsUnconfirmedReceived");
      }
    } catch {
      if (isCurrent()) tell("makerworld.smsSendFailed", "error");
    } finally {
      attempt.settled = true;
      this._smsSending = false;
      this._refreshSmsButton();
    }
  },

  /** Only an answer that is understood in full acknowledges anything. */
  async _requestSmsCode(phone) {
    const { status, headers, text } = await this._api.network.fetch(API_BASE.china + userServicePath("sendsmscode"), {
      method: "POST",
      headers: { Accept: "application/json, text/plain, */*", "Content-Type": "application/json" },
      body: JSON.stringify({ phone, type: "codeLogin" }),
    });
    if (!Number.isInteger(status) || status < 200 || status > 299) return "rejected";
    const isType = ([name]: [string, string]) => name.toLowerCase() === "content-type";
    if (/html|xml/i.test(Object.entries(headers).find(isType)?.[1] ?? "")) return "rejected";
    const body = await text().catch(() => "");
    if (body.length > MAX_RECEIPT_LENGTH || CHALLENGE_WORDS.test(body)) return "rejected";
    let receipt: unknown;
    try {
      receipt = JSON.parse(body);
    } catch {
      return "unconfirmed";
    }
    return this._validAuthResponse(receipt) ? "acknowledged" : "rejected";
  },

  _canConfirmSmsReceived(attempt) {
    if (!attempt || attempt !== this._smsUnconfirmed) return false;
    const { phone, generation, startedAt, settled, eligible, used } = attempt;
    const isOpen = settled && eligible && !used && !this._smsSending && !this._deactivating && !this._authStorageFault;
    const isSameForm = isSmsForm(this) && this._smsGeneration === generation;
    const ageMs = performance.now() - startedAt;
    const isRecent = ageMs >= 0 && ageMs < CONFIRMABLE_MS;
    return isOpen && isSameForm && isRecent && readValue(this, "mwp-email").trim() === phone;
  },

  _confirmSmsReceived() {
    const attempt = this._smsUnconfirmed;
    if (!attempt || !this._canConfirmSmsReceived(attempt)) {
      this._refreshSmsButton();
      return;
    }
    attempt.used = true;
    this._smsUnconfirmed = null;
    this._openSmsCodeEntry({ phone: attempt.phone, region: "china", generation: attempt.generation });
  },

  _openSmsCodeEntry(pending) {
    this._pendingSms = pending;
    showCodeStep(this);
  },

  async _verifySmsCode() {
    const pending = this._pendingSms;
    if (pending?.region !== "china" || !isSmsForm(this)) return;
    const tell = (text: string, tone?: "busy" | "error") => showStatus(this, "mwp-status2", text, tone);
    const code = readValue(this, "mwp-code").trim();
    if (!/^\d{6}$/.test(code)) {
      tell(this._t("makerworld.invalidSmsCode"), "error");
      return;
    }
    if (this._smsVerifying) return;
    const { phone, generation } = pending;
    const isCurrent = () =>
      !this._deactivating && this._pendingSms === pending && this._smsGeneration === generation && isSmsForm(this);
    const releaseButton = holdButton(this._q("mwp-login-verify"));
    this._smsVerifying = true;
    tell(this._t("makerworld.verifying"), "busy");
    try {
      const answer = await askUserService(this, "china", "login", { account: phone, code });
      if (!isCurrent()) return;
      if (!this._validAuthResponse(answer, true)) {
        tell(describeRejection(this, answer), "error");
        return;
      }
      const session = answer as unknown as MakerWorldSession;
      if (!(await this._saveSession("china", phone, session, isCurrent)) || !isCurrent()) return;
      this._hideLoginForm();
      await this._checkAuth();
    } catch {
      if (!tellIfStopped(this, "mwp-status2") && isCurrent()) tell(this._t("makerworld.smsVerifyFailed"), "error");
    } finally {
      this._smsVerifying = false;
      if (releaseButton()) setValue(this, "mwp-code", "");
    }
  },
};

/** Nothing of the answer itself is shown. */
function describeRejection(plugin: MakerWorld, answer: unknown): string {
  const reason = plugin._authRejectionClass(answer);
  return `${plugin._t("makerworld.authChallengeRequired")} — ${plugin._t(REJECTION_REASONS[reason])} [${reason}]`;
}
