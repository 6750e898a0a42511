import type { HeaderMap, Permission, RequestInfo, WebSession } from "../platform.ts";
import type { DevToolsSession } from "./devtools.ts";

/** The rules in force. A rule that fails changes nothing. */
export interface SessionRules {
  headersToSet(request: RequestInfo): Record<string, string> | null;
  replacedHeaders(response: RequestInfo & { readonly headers: HeaderMap }): HeaderMap | null;
  readonly permissions: readonly Permission[];
}

/** The browser's own names. Full screen needs none. */
const PERMISSION_TYPES = { "clipboard-sanitized-write": ["clipboardSanitizedWrite"], fullscreen: [] } as const;

export function createWebSession(): { session: WebSession; rules: SessionRules } {
  let onRequest: Parameters<WebSession["onRequest"]>[0] = () => null;
  let onResponse: Parameters<WebSession["onResponse"]>[0] = () => null;
  let permissions: readonly Permission[] = [];
  return {
    session: {
      onRequest: (rule) => {
        onRequest = rule;
      },
      onResponse: (rule) => {
        onResponse = rule;
      },
      allowPermissions: (names) => {
        permissions = names;
      },
    },
    rules: {
      headersToSet: (request) => orNull(() => onRequest(request)),
      replacedHeaders: (response) => orNull(() => onResponse(response)),
      get permissions() {
        return permissions;
      },
    },
  };
}

/** Whatever isn't granted is refused, so the browser asks the user nothing. */
export async function setPermissions(browser: DevToolsSession, { permissions }: SessionRules): Promise<void> {
  await browser.send("Browser.grantPermissions", {
    permissions: permissions.flatMap((name) => PERMISSION_TYPES[name]),
  });
}

function orNull<Value>(rule: () => Value | null): Value | null {
  try {
    return rule();
  } catch {
    return null;
  }
}
