import type { Router } from "express";
import { AppError } from "../../../common/app-error.ts";
import { Failure } from "../../../common/failure.ts";
import { requireScope } from "../../access/scope-guard.ts";
import { SCOPES, type Scope } from "../../access/scopes.ts";
import { taskAccessFromContext } from "../../tasks/task-access.ts";
import type { TaskCreateService } from "../../tasks/task-create-service.ts";
import { registerTaskOperations, type TaskOperation, type TaskServices } from "../tasks/task-operations.ts";

const SCOPES_NEEDED: Record<TaskOperation, Scope> = {
  create: SCOPES.TASKS_CREATE,
  list: SCOPES.TASKS_READ,
  read: SCOPES.TASKS_READ,
  cancel: SCOPES.TASKS_CANCEL,
};

/** The queue for plug-ins and for the user at this computer. */
export function registerV1TaskRoutes(router: Router, { taskCreateService, ...services }: TaskServices): void {
  registerTaskOperations(router, {
    path: "/tasks",
    services: { ...services, taskCreateService: { createTask } },
    accessOf: ({ context }) => taskAccessFromContext(context!),
    guardsOf: (operation) => [requireScope(SCOPES_NEEDED[operation])],
  });

  function createTask(request: Parameters<TaskCreateService["createTask"]>[0]) {
    try {
      return taskCreateService.createTask(request);
    } catch (error) {
      throw toRefusal(error);
    }
  }
}

/** Of all that can be wrong with a request for a task, callers tell only the key apart. */
function toRefusal(error: unknown): unknown {
  const isWrongRequest =
    error instanceof Failure && error.statusCode === 400 && error.code !== "invalid_idempotency_key";
  if (!isWrongRequest) return error;
  return new AppError({ code: "invalid_task_request", message: error.message, status: 400 });
}
