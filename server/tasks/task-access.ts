import type { Request } from "express";
import type { EventActor } from "../../common/asset-events.ts";
import { establishedCaller } from "../access/caller.ts";
import type { RequestContext } from "../access/request-context.ts";
import type { JobRow } from "./batch-task.ts";

/** For whom a task is created. */
export interface TaskAccess {
  actor: EventActor;
  tenantId: string;
  workspaceId: string;
  /** What a plug-in has declared: it may create tasks of no other type. */
  taskTypes: readonly string[];
}

export function taskAccessOf(request: Request): TaskAccess {
  const { tenantId = "local", workspaceId = "default", taskTypes = [] } = request.pluginSession ?? {};
  return { actor: establishedCaller(request), tenantId, workspaceId, taskTypes };
}

/** The same for a request of the versioned API. */
export function taskAccessFromContext({ principal, pluginTaskTypes, ...context }: RequestContext): TaskAccess {
  if (!principal.trusted) throw new TypeError("Task access requires a trusted Request Context.");
  return {
    actor: { type: principal.type, id: principal.id! },
    tenantId: context.tenantId!,
    workspaceId: context.workspaceId!,
    taskTypes: pluginTaskTypes,
  };
}

/** A plug-in sees only the tasks that it has created. */
export function maySeeTask(actor: EventActor, task: Pick<JobRow, "actor_type" | "actor_id">): boolean {
  return actor.type !== "plugin" || (task.actor_type === "plugin" && task.actor_id === actor.id);
}
