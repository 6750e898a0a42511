import { recordOrEmpty } from "../../../common/exact-record.ts";
import { pause } from "../../shared/pause.ts";
import { firstText } from "../cloud/cloud-values.ts";
import { pendingKey } from "../cloud/sessions.ts";
import { askUserService } from "../cloud/user-service.ts";
import { readValue, showStatus } from "../drawer/drawer-elements.ts";
import type { MakerWorld, MakerWorldError, MakerWorldSession, Region, SignIn } from "../makerworld.ts";
import { accounts } from "./accounts.ts";
import { holdButton, isSmsForm, showCodeStep, signInForm, tellIfStopped } from "./sign-in-form.ts";
import { smsSignIn } from "./sms-sign-in.ts";

const SUCCESS_SHOWN_MS = 700;

/** The two steps of the form differ in what they are called. */
const PASSWORD_STEP = {
  button: "mwp-login-submit",
  status: "mwp-status1",
  busy: "makerworld.loggingIn",
  done: "makerworld.loginSuccess",
  refused: "makerworld.loginFailed",
};
const CODE_STEP: typeof PASSWORD_STEP = {
  button: "mwp-login-verify",
  status: "mwp-status2",
  busy: "makerworld.verifying",
  done: "makerworld.loginSuccessBang",
  refused: "makerworld.verifyFailed",
};

/** Signing in with a password, which the global region may want confirmed by a code that comes by e-mail. */
export const signIn: SignIn & ThisType<MakerWorld> = {
  ...accounts,
  ...signInForm,
  ...smsSignIn,

  async _doLogin() {
    if (tellIfStopped(this, PASSWORD_STEP.status)) return;
    if (isSmsForm(this)) {
      await this._sendSmsCode();
      return;
    }
    const account = readValue(this, "mwp-email").trim();
    const password = readValue(this, "mwp-pw");
    const proxy = readValue(this, "mwp-proxy").trim();
    if (!account || !password) {
      showStatus(this, PASSWORD_STEP.status, this._t("makerworld.fillEmailPassword"), "error");
      return;
    }
    await signInWith(this, PASSWORD_STEP, {
      prepare: async (region) => {
        if (region === "global" && proxy) await this._api.network.setProxy(proxy);
        return { account, password };
      },
      sendCode: () => sendEmailCode(this, account),
    });
  },

  async _doVerify() {
    if (tellIfStopped(this, CODE_STEP.status)) return;
    if (isSmsForm(this)) {
      await this._verifySmsCode();
      return;
    }
    const code = readValue(this, "mwp-code").trim();
    if (!code) {
      showStatus(this, CODE_STEP.status, this._t("makerworld.enterCode"), "error");
      return;
    }
    await signInWith(this, CODE_STEP, {
      prepare: async (region) => {
        const account = firstText(recordOrEmpty(await this._api.storage.get(pendingKey(region))), "email");
        return account ? { account, code } : null;
      },
    });
  },
};

interface Credentials {
  account: string;
  password?: string;
  code?: string;
}

interface SignInAttempt {
  /** Answers null when it isn't known who signs in. */
  prepare(region: Region): Promise<Credentials | null>;
  /** For when the cloud wants a code, too. */
  sendCode?(): Promise<void>;
}

/** The user can turn to something else at any time, so after each wait it is asked whether the form is still as it was. */
async function signInWith(
  plugin: MakerWorld,
  step: typeof PASSWORD_STEP,
  { prepare, sendCode }: SignInAttempt,
): Promise<void> {
  const tell = (key: string, tone: "busy" | "ok" | "error") => showStatus(plugin, step.status, plugin._t(key), tone);
  const { region, current } = plugin._authContext();
  const releaseButton = holdButton(plugin._q(step.button));
  tell(step.busy, "busy");
  try {
    const credentials = await prepare(region);
    if (!current()) return;
    if (!credentials) {
      tell("makerworld.loginFailed", "error");
      return;
    }
    const answer = await askUserService(plugin, region, "login", credentials);
    if (!current()) return;
    if (plugin._validAuthResponse(answer, true)) {
      const session = answer as unknown as MakerWorldSession;
      if (!(await plugin._saveSession(region, credentials.account, session, current)) || !current()) return;
      tell(step.done, "ok");
      await pause(SUCCESS_SHOWN_MS);
      if (current()) plugin._hideLoginForm();
      if (!plugin._deactivating) await plugin._checkAuth(); // also when the form was left just now: the session is stored
    } else if (!sendCode || answer.loginType !== "verifyCode") tell(step.refused, "error");
    else if (region === "china") tell("makerworld.useSmsLogin", "error");
    else await sendCode();
  } catch (error) {
    if (tellIfStopped(plugin, step.status) || !current()) return;
    tell(isRefusal(error) ? step.refused : "makerworld.networkError", "error");
  } finally {
    releaseButton();
  }
}

async function sendEmailCode(plugin: MakerWorld, email: string): Promise<void> {
  const { region, current } = plugin._authContext();
  await askUserService(plugin, region, "sendemail/code", { email, type: "codeLogin" });
  if (!current()) return;
  await plugin._api.storage.set(pendingKey(region), { email, savedAt: Date.now() });
  if (current()) showCodeStep(plugin);
}

/** The cloud refuses a wrong password or code by its status. 418 and 429 say nothing about either. */
function isRefusal(error: unknown): boolean {
  const { upstreamStatus = 0 } = (error ?? {}) as Partial<MakerWorldError>;
  return upstreamStatus >= 400 && upstreamStatus < 500 && upstreamStatus !== 418 && upstreamStatus !== 429;
}
