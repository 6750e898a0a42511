import { translate } from "../i18n.ts";
import { showToast } from "../toast.ts";
import { subscribeEventStatus } from "./sse-bus.ts";

/** Longer than it takes until the next attempt: the notice stays while they are in vain, and goes when one isn't. */
const NOTICE_MS = 10_000;

/**
 * Tells the user of a paired browser when Plivora doesn't know it any more, as after a restart. The page stays, since it
 * may hold words that weren't saved, but what it shows is old from then on.
 */
export function watchForEndedSession(): () => void {
  return subscribeEventStatus((status) => {
    if (status === "disconnected") void tellIfEnded();
  });
}

/** Asked again with every vain attempt to follow the events, so the notice comes back when another took its place. */
async function tellIfEnded(): Promise<void> {
  const answer = await fetch("/api/desktop-session/status", { cache: "no-store" }).catch(() => null); // it isn't running
  if (answer?.status === 401) showToast(translate("desktopSession.reopen"), "warning", NOTICE_MS);
}
