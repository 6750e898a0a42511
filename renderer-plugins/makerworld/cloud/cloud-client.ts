/*
 * Turns the plug-in's questions into requests to the cloud of one region and the answers into
 * designs and lists. Search, details and favourites all go through `_bambuJson`, which adds the
 * session, repeats requests that failed for a passing reason and has `_makeApiError` build the
 * error for the others. The methods run with the plug-in as `this` and take its active region when
 * the caller names none.
 */
import { recordOrEmpty } from "../../../common/exact-record.ts";
import { pause } from "../../shared/pause.ts";
import { API_BASE } from "../addresses.ts";
import type { OutsideAnswer } from "../host-api.ts";
import { type CloudClient, type CloudRecord, type MakerWorld, type MakerWorldError, PAGE } from "../makerworld.ts";
import { classifyRejection, provesCodeSent, provesSignIn } from "./auth-answers.ts";
import { needsSignIn } from "./cloud-refusals.ts";
import { firstOf, firstText } from "./cloud-values.ts";
import { readDesign, readFavorites, readSearchResults } from "./design-answers.ts";
import { readAccessToken } from "./sessions.ts";

/** How accounts are kept and how updates are found, other modules tell. */
type Calls = Omit<CloudClient, "_saveSession" | "_serializeAuthWrite" | "_authContext" | "_makerWorldUpdates">;

const MAX_JITTER_MS = 700;

/** Where the cloud may have the list of designs that a user likes. */
const FAVORITE_LISTS = [
  "/v1/design-service/user/like/design/list?",
  "/v1/design-service/user/collect/design/list?",
  "/v1/user/design/list?type=like&",
];

/** Asks the MakerWorld cloud, always through the program. */
export const cloudClient: Calls & ThisType<MakerWorld> = {
  // `retries` counts the requests after the first, so 3 allows four in all. With `auth` off, no
  // session is read and no token sent.
  async _bambuJson(path, { region: asked, method = "GET", body, auth = true, retries = 3 } = {}) {
    const region = asked ?? this._activeRegion();
    const url = /^https?:\/\//i.test(path) ? path : (API_BASE[region] ?? API_BASE.global) + path;
    for (let attempt = 0; ; attempt++) {
      const headers: Record<string, string> = { Accept: "application/json, text/plain, */*" };
      if (body !== undefined) headers["Content-Type"] = "application/json";
      if (auth) {
        const token = await readAccessToken(this, region); // anew each time: the user may have signed in or out
        // Fails before anything is sent, with the same error as a 401 from the cloud, so callers
        // handle both alike.
        if (!token) throw this._makeApiError({}, 401, region);
        headers.Authorization = `Bearer ${token}`;
      }
      const response = await this._api.network.fetch(url, { method, headers, body: JSON.stringify(body) });
      const answer = await response.json().catch(() => {
        // Thrown whatever the status is, so such a request isn't repeated either. In other calls
        // an unreadable body becomes an empty record, and the status decides.
        if (!auth && method === "POST") throw new Error("AUTH_RESPONSE_INVALID"); // it would pass for a sent code
        return {};
      });
      const { status } = response;
      if (status >= 200 && status < 300) return (answer ?? {}) as CloudRecord;
      // Too many requests or trouble in the cloud may pass; any other refusal would come again.
      const isPassing = status === 429 || status >= 500;
      if (!isPassing || attempt >= retries) throw this._makeApiError(recordOrEmpty(answer), status, region);
      // Without a wish of the cloud the wait doubles with each attempt: 1, 2, then 4 s. A wish for
      // 0 seconds counts as none.
      const delayMs = 1000 * (secondsAskedFor(response) || 2 ** attempt);
      await pause(delayMs, delayMs + MAX_JITTER_MS);
    }
  },

  // Builds the error without throwing it. `statusCode` is what the plug-in reports, 502 for all
  // but a missing sign-in; `upstreamStatus` keeps what the cloud said.
  _makeApiError(answer, status, region) {
    const upstreamStatus = Number.isInteger(status) ? status : 0;
    const about = { region, upstreamStatus, statusCode: 502 };
    if (status === 418) {
      const { captchaId } = answer;
      // Only a captcha id with something in it gives the user a challenge to solve; otherwise the
      // request counts as blocked.
      const captchaRequired = typeof captchaId === "string" && captchaId.trim() !== "";
      const code = captchaRequired ? "MAKERWORLD_CHALLENGE_REQUIRED" : "MAKERWORLD_REQUEST_BLOCKED";
      const message = this._t(captchaRequired ? "makerworld.challengeRequired" : "makerworld.requestBlocked");
      return Object.assign(new Error(message), { ...about, code, captchaRequired });
    }
    if (status === 401) {
      const message = this._t("makerworld.signInRequired") || "MakerWorld sign-in required";
      return Object.assign(new Error(message), { ...about, code: "MAKERWORLD_AUTH_REQUIRED", statusCode: 401 });
    }
    const code = (firstOf(answer, "code") ?? "MAKERWORLD_API_ERROR") as MakerWorldError["code"];
    const message = firstText(answer, "error", "message") || `MakerWorld API returned HTTP ${status}`;
    return Object.assign(new Error(message), { ...about, code });
  },

  // The two proofs differ: an empty record proves that a code was sent, but a sign-in needs a
  // usable token. Callers must therefore say when they expect one.
  _validAuthResponse: (answer, isToken = false) => (isToken ? provesSignIn(answer) : provesCodeSent(answer)),
  _authRejectionClass: classifyRejection,

  async _makerWorldSearch(query = "", { region: asked, limit = PAGE, offset = 0, sort = "likeCount" } = {}) {
    const region = asked ?? this._activeRegion();
    const search = new URLSearchParams({ keyword: query, limit: String(limit), offset: String(offset), sort });
    const answer = await this._bambuJson(`/v1/search-service/select/design2?${search}`, { region });
    // Offset and limit are those asked for and stand last, so they win over any that the reader
    // might return.
    return { ...readSearchResults(answer, region), offset, limit };
  },

  async _makerWorldDesign(id, { region: asked } = {}) {
    const region = asked ?? this._activeRegion();
    // Encoded so that a slash or question mark in the id can't lead to another path.
    const answer = await this._bambuJson(`/v1/design-service/design/${encodeURIComponent(id)}`, { region });
    return readDesign(answer, { id, region });
  },

  async _makerWorldFavorites({ region: asked, limit = 100, offset = 0 } = {}) {
    const region = asked ?? this._activeRegion();
    let failure: unknown;
    for (const list of FAVORITE_LISTS) {
      try {
        const answer = await this._bambuJson(`${list}limit=${limit}&offset=${offset}`, { region });
        const favorites = readFavorites(answer, region);
        // An answer in which no list is found counts as a miss, and the next place is asked.
        if (favorites) return favorites;
      } catch (error) {
        // Passed on at once, so that the user is asked to sign in and a later failure can't hide
        // the reason.
        if (needsSignIn(error as MakerWorldError)) throw error;
        failure = error;
      }
    }
    // Reached when no place had a list. The last failure wins even if another place did answer;
    // the empty result is for when all answered and none failed.
    if (failure) throw failure;
    return { list: [], total: 0 };
  },
};

/** 0 unless the cloud says how long it wants to be left alone. */
function secondsAskedFor({ status, headers }: OutsideAnswer): number {
  // Reads whole seconds only. The header may also hold a date, which doesn't start with a digit
  // and so leads to the doubling wait.
  const [seconds] = /^\d+/.exec(headers["retry-after"] ?? "") ?? [];
  return status === 429 ? Number(seconds ?? 0) : 0;
}
