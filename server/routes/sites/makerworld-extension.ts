/*
 * Builds the router through which the browser extension signs in to MakerWorld and imports
 * designs. The handlers take the fields out of the request and leave the work to the sign-in and
 * import modules. These get one services object, so a sign-in and a later import use the same
 * accounts.
 */
import { Router } from "express";
import type { ImportServices, RouteContext } from "../../route-context.ts";
import { createMakerWorldAccounts, parseRegion, REGIONS, type Region } from "../../sites/makerworld/accounts.ts";
import { createBambuApi } from "../../sites/makerworld/bambu-api.ts";
import { importDesign } from "../../sites/makerworld/design-import.ts";
import { downloadProfiles } from "../../sites/makerworld/profile-download.ts";
import { signIn, verifyCode } from "../../sites/makerworld/sign-in.ts";
import { bodyText } from "../body-values.ts";

type Context = ImportServices &
  Pick<RouteContext, "DATA_DIR" | "readConfig" | "syncModelFile" | "secretStore" | "downloadToFile" | "getAgent">;

/** Serves a browser extension that brings designs of MakerWorld into the library. It comes with the agent key. */
export function createMakerworldExtensionRouter(ctx: Context): Router {
  const { localOnly, readConfig } = ctx;
  const accounts = createMakerWorldAccounts(ctx);
  const services = { ...ctx, ...accounts, ...createBambuApi(ctx) };
  const router = Router({ caseSensitive: true, strict: true });

  router.post("/api/auth/login", localOnly, async ({ body }, res) => {
    // The email is trimmed but the password isn't, since blanks can be part of it.
    const given = { email: bodyText(body, "email")?.trim() ?? "", password: bodyText(body, "password") ?? "" };
    // What signIn returns is spread last, so it can add needsCode to the reply.
    res.json({ success: true, ...(await signIn(services, parseRegion(body.region), given)) });
  });

  router.post("/api/auth/verify", localOnly, async ({ body }, res) => {
    await verifyCode(services, parseRegion(body.region), bodyText(body, "code")?.trim() ?? "");
    res.json({ success: true });
  });

  router.get("/api/auth/status", localOnly, (_req, res) => {
    // Taking the list apart like this relies on REGIONS having china before global.
    const [china, global] = REGIONS.map(statusOf);
    res.json({ china, global, proxy: readConfig().proxy || "", adapter: "chrome-extension" });
  });

  router.delete("/api/auth/logout", localOnly, ({ body }, res) => {
    // A region that is missing or unknown matches nothing, and then both accounts are cleared.
    const named = REGIONS.filter((region) => region === body.region);
    accounts.clearAuth(named.length > 0 ? named : REGIONS);
    res.json({ success: true });
  });

  router.post("/api/mw/download", localOnly, async ({ body, actor }, res) => {
    res.json(await downloadProfiles(services, { address: body.url, assetId: bodyText(body, "dbModelId") }, actor));
  });

  router.post("/api/mw/grab", localOnly, async ({ body, actor }, res) => {
    res.json(await importDesign(services, { address: body.url, title: bodyText(body, "title") ?? "" }, actor));
  });

  return router;

  // An account without an access token counts as signed out. The reply tells the email but not the
  // token.
  function statusOf(region: Region) {
    const account = accounts.readAuth(region);
    return account?.accessToken ? { loggedIn: true, email: account.email } : { loggedIn: false, email: "" };
  }
}
