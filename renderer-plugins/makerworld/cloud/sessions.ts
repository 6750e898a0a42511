import { recordOrEmpty } from "../../../common/exact-record.ts";
import type { Store } from "../host-api.ts";
import type { CloudClient, MakerWorld, MakerWorldSession, Region } from "../makerworld.ts";

type Sessions = Pick<CloudClient, "_saveSession" | "_serializeAuthWrite" | "_authContext">;

export const sessionKey = (region: Region) => `makerworld.session.${region}`;
export const accountKey = (region: Region) => `makerworld.account.${region}`;
/** The account that a code was sent to by e-mail. */
export const pendingKey = (region: Region) => `makerworld.pending.${region}`;

const RECOVERY_REQUIRED = "AUTH_SESSION_RECOVERY_REQUIRED";

/** The token of a region's account; null when nobody is signed in there. */
export async function readAccessToken({ _api, _authStorageFault }: MakerWorld, region: Region): Promise<string | null> {
  if (_authStorageFault) throw new Error(RECOVERY_REQUIRED);
  const session = await _api.storage.secure.get(sessionKey(region)).catch(() => undefined);
  const { accessToken } = recordOrEmpty(session);
  return typeof accessToken === "string" && accessToken ? accessToken : null;
}

/** Keeps the accounts. A session and the account's name are both written, or both are as they were. */
export const sessions: Sessions & ThisType<MakerWorld> = {
  _saveSession(region, email, session, isCurrent = () => true) {
    return this._serializeAuthWrite(async () => {
      if (this._authStorageFault) throw new Error(RECOVERY_REQUIRED);
      if (!isCurrent()) return false;
      const { storage } = this._api;
      const previousSession = await storage.secure.get(sessionKey(region)).catch(() => undefined);
      if (!isCurrent()) return false;
      const previousAccount = await storage.get(accountKey(region)).catch(() => undefined);
      if (!isCurrent()) return false;

      const restore = () => putBack(this, region, previousSession, previousAccount);
      const isWritten = await writeAccount(this, region, email, session, isCurrent).catch(async () => {
        await restore();
        throw new Error("AUTH_SESSION_WRITE_FAILED");
      });
      if (isWritten) await storage.delete(pendingKey(region)).catch(() => {}); // left over, it does no harm
      if (isWritten && isCurrent()) return true;
      await restore();
      return false;
    });
  },

  _serializeAuthWrite(work) {
    const result = Promise.resolve(this._authWriteTail).then(work);
    this._authWriteTail = result.catch(() => {});
    return result;
  },

  _authContext() {
    const formState = () => [this._loginRegion, this._loginMethod ?? "password", this._smsGeneration ?? 0];
    const atStart = formState();
    const isUnchanged = () => formState().every((value, index) => value === atStart[index]);
    return {
      region: this._loginRegion,
      current: () => !this._deactivating && !this._authStorageFault && isUnchanged(),
    };
  },
};

/** Answers false when the sign-in was given up on the way. */
async function writeAccount(
  { _api: { storage } }: MakerWorld,
  region: Region,
  email: string,
  { accessToken, refreshToken = "" }: MakerWorldSession,
  isCurrent: () => boolean,
): Promise<boolean> {
  await storage.secure.set(sessionKey(region), { accessToken, refreshToken, savedAt: Date.now() });
  if (!isCurrent()) return false;
  await storage.set(accountKey(region), { email, savedAt: Date.now() });
  return isCurrent();
}

/** When even this fails, nobody knows whose session is stored: from then on no account is used. */
async function putBack(plugin: MakerWorld, region: Region, session: unknown, account: unknown): Promise<void> {
  const { storage } = plugin._api;
  const results = await Promise.allSettled([
    putOrDelete(storage.secure, sessionKey(region), session),
    putOrDelete(storage, accountKey(region), account),
  ]);
  if (results.every(({ status }) => status === "fulfilled")) return;
  plugin._authStorageFault = true;
  for (const state of Object.values(plugin._state)) state.loggedIn = false;
  throw new Error(RECOVERY_REQUIRED);
}

async function putOrDelete(store: Store, key: string, previous: unknown): Promise<void> {
  await (previous === undefined || previous === null ? store.delete(key) : store.set(key, previous));
}
