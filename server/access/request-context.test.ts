/*
 * Checks how what a caller says about itself is narrowed before it enters the request context:
 * principal, scopes, request id, language and task types. The functions are called directly with
 * small objects that hold just the fields they read, so no server runs.
 */
import type { Request } from "express";
import { expect, test } from "vitest";
import { createPrincipal } from "./principal.ts";
import { createRequestContext, resolveLocale, resolveRequestId } from "./request-context.ts";
import { mapPluginPermissionsToScopes } from "./scope-profiles.ts";

test("a principal has only what is said plainly", () => {
  expect(createPrincipal()).toMatchObject({ type: "anonymous", id: "anonymous", authMethod: "none", tenantId: null });
  expect(createPrincipal({ type: "root", authenticated: true })).toMatchObject({
    type: "anonymous",
    authenticated: false,
  });
  // The string "yes" doesn't count as `true`, a claim to be trusted isn't taken over, and an id of
  // 129 characters becomes null.
  expect(createPrincipal({ type: "desktop", authenticated: "yes", trusted: true, id: "x".repeat(129) })).toMatchObject({
    id: null,
    authenticated: false,
    trusted: false,
    tenantId: "local",
    workspaceId: "default",
  });
  // Trimming makes the two spellings of `tasks.read` one, 5 and the empty string fall away, and
  // the rest comes back sorted.
  const scopes = [" tasks.read", "assets.read", "tasks.read", 5, "", "own.scope"];
  expect(createPrincipal({ type: "user", scopes }).scopes).toEqual(["assets.read", "own.scope", "tasks.read"]);
});

test("a plug-in's permissions grant their scopes and nothing else", () => {
  // Ordinary objects inherit a member called `constructor`, so a careless lookup by name would
  // find something for it.
  const permissions = ["agent:tools", "models:read", "constructor", 5, "workflows:orchestrate"];
  expect(mapPluginPermissionsToScopes(permissions)).toEqual([
    "assets.read",
    "tasks.create",
    "tasks.read",
    "tasks.cancel",
    "tasks.retry",
    "capabilities.read",
    "ai.invoke",
  ]);
  expect(mapPluginPermissionsToScopes("models:read")).toEqual([]);
});

test("a request keeps its own id when it is a plain one", () => {
  const idOf = (id?: string) => resolveRequestId({ headers: { "x-request-id": id } });
  // One leading character and up to 127 more make 128 the longest id that is kept.
  for (const id of ["a.b_c:d-1", "x".repeat(128)]) expect(idOf(id)).toBe(id);
  for (const id of [undefined, "", "-a", "a b", "x".repeat(129)]) expect(idOf(id)).toMatch(/^req_[0-9a-f-]{36}$/);
});

test("the first language named is taken, in its usual spelling", () => {
  // The first header is cut at its first `;`, so French wins although English weighs more. The
  // last three make `Intl.getCanonicalLocales` throw, which leads to the default.
  const languages = { "fr-ca;q=0.8, en;q=0.9": "fr-CA", "zh-hans-cn": "zh-Hans-CN", "*": "en", "": "en", "x y": "en" };
  for (const [header, locale] of Object.entries(languages)) {
    expect(resolveLocale({ headers: { "accept-language": header } })).toBe(locale);
  }
});

test("task types are taken only from the session that the plug-in was recognised by", () => {
  const principal = createPrincipal({
    type: "plugin",
    id: "p",
    authenticated: true,
    authMethod: "plugin-session",
    sessionId: "s",
  });
  const taskTypesOf = (id: string) => {
    // The duplicate collapses, 97 characters are one too many and 5 isn't a string, so a single
    // `slice` remains.
    const pluginSession = { id, pluginId: "p", taskTypes: ["slice", "slice", "x".repeat(97), 5] };
    const request = { headers: {}, socket: {}, pluginSession } as unknown as Request;
    return createRequestContext(request, { principalResolver: () => principal }).pluginTaskTypes;
  };
  // The session `other` names the same plug-in, but its id isn't the principal's `s`, so its types
  // don't count.
  expect([taskTypesOf("s"), taskTypesOf("other")]).toEqual([["slice"], []]);
});
