import type { EventActor } from "../../common/asset-events.ts";

/** What the layers that a request meets first note on it for the later ones. */
interface RequestFields {
  /** The request showed the configured agent key. */
  trustedAgent?: boolean;
  /** The read gate of a desktop launch let the request in because of a credential. */
  desktopSessionAuthorized?: boolean;
  /** Whom the request claims to act for. Nobody has checked it, so it gives no rights. */
  actor?: EventActor;
  /** The plug-in that calls, once its session has been verified. */
  pluginSession?: { id: string; pluginId: string; taskTypes: unknown };
}

declare global {
  namespace Express {
    interface Request extends RequestFields {}
  }
}
