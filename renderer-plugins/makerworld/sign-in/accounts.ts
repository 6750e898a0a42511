import { recordOrEmpty } from "../../../common/exact-record.ts";
import { IP_INFORMATION_URL, REGIONS } from "../addresses.ts";
import { firstText } from "../cloud/cloud-values.ts";
import { accountKey, pendingKey, sessionKey } from "../cloud/sessions.ts";
import { REGION_IDS, readValue, setEnabled, setHidden, setText, setValue } from "../drawer/drawer-elements.ts";
import type { MakerWorld, Region, SignIn } from "../makerworld.ts";

type Accounts = Pick<SignIn, "_checkAuth" | "_updateAuthUI" | "_logout" | "_testProxy">;

/** Who is signed in where, and the bar that shows it. */
export const accounts: Accounts & ThisType<MakerWorld> = {
  async _checkAuth() {
    this._updateAuthUI(); // a drawer that was just built shows what is known so far
    const proxyBefore = readValue(this, "mwp-proxy");
    for (const region of REGIONS) this._state[region] = await readAccount(this, region);
    const { proxy } = await this._api.network.getProxy().catch(() => ({ proxy: undefined }));
    // Sessions lie in a safe place that the user may have to unlock first: what he has typed meanwhile stays.
    if (proxy !== undefined && readValue(this, "mwp-proxy") === proxyBefore) setValue(this, "mwp-proxy", proxy);
    this._updateAuthUI();
  },

  _updateAuthUI() {
    for (const region of REGIONS) {
      const { loggedIn, email } = this._state[region];
      const id = `mwp-${REGION_IDS[region]}`;
      this._q(`${id}-dot`)?.classList.toggle("on", loggedIn);
      setText(this, `${id}-email`, email);
      setHidden(this, `${id}-email`, !loggedIn);
      setText(this, `${id}-btn`, this._t(loggedIn ? "makerworld.logoutBtn" : "makerworld.loginBtn"));
      this._q(`${id}-btn`)?.classList.toggle("logout", loggedIn);
    }
  },

  async _logout(region) {
    this._clearSmsAttempt();
    const { storage } = this._api;
    await this._serializeAuthWrite(() =>
      Promise.allSettled([
        storage.secure.delete(sessionKey(region)),
        storage.delete(accountKey(region)),
        storage.delete(pendingKey(region)),
      ]),
    );
    await this._checkAuth(); // it tells when the session is still there
  },

  /** Tells from where the program's requests seem to come. */
  async _testProxy() {
    const button = this._q<HTMLButtonElement>("mwp-proxy-btn");
    setEnabled(button, false);
    setText(this, "mwp-proxy-btn", this._t("makerworld.detecting"));
    const tell = (text: string, tone: "success" | "warning" | "error") => {
      if (!this._deactivating) this._api.ui.notify(text, tone);
    };
    try {
      const answer = await this._bambuJson(IP_INFORMATION_URL, { auth: false, retries: 1 });
      const [country, ip] = [firstText(answer, "country"), firstText(answer, "ip")];
      // A page that comes in the place of the answer, such as a hotel's sign-in, says nothing of the proxy.
      if (!ip) throw new Error(this._t("makerworld.networkError"));
      if (country === "CN") tell(this._t("makerworld.proxyNotUsed", ip), "warning");
      else tell(this._t("makerworld.proxyOk", country, ip), "success");
    } catch (error) {
      tell(this._t("makerworld.detectFailed", this._errorMessage(error)), "error");
    }
    setText(this, "mwp-proxy-btn", this._t("makerworld.testProxyBtn"));
    setEnabled(button, true);
  },
};

async function readAccount({ _api, _authStorageFault }: MakerWorld, region: Region) {
  const [account, session] = await Promise.all([
    _api.storage.get(accountKey(region)).catch(() => undefined),
    _api.storage.secure.get(sessionKey(region)).catch(() => undefined),
  ]);
  const { accessToken } = recordOrEmpty(session);
  return {
    loggedIn: !_authStorageFault && typeof accessToken === "string" && accessToken.trim() !== "",
    email: firstText(recordOrEmpty(account), "email"),
  };
}
