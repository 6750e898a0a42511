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
  pluginSession?: PluginSession;
}

/** What a verified plug-in session stands for. */
export interface PluginSession {
  id: string;
  pluginId: string;
  securityMode: string;
  /** What the plug-in's manifest asks for. */
  permissions: readonly string[];
  /** The types of tasks that the plug-in may create. */
  taskTypes: readonly string[];
  userId: string;
  tenantId: string;
  workspaceId: string;
}

declare global {
  namespace Express {
    interface Request extends RequestFields {}
  }
}
