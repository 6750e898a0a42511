import { type FormField, openTaskForm } from "./task-form.ts";

/** What a plug-in that hands out tasks uses of the program. */
export interface TaskApi {
  tasks: { create(task: { type: string; payload: unknown }): Promise<{ taskId: string }> };
  ui: {
    addToolbarButton(button: Labels & { id: string; onClick: () => void }): Labels | undefined;
    addCommand(command: { id: string; label: string; handler: () => void }): { label: string } | undefined;
    removeCommand(id: string): void;
    notify(message: string, type: string): void;
  };
  agent: {
    registerTool(tool: { name: string; handler: (args: unknown) => unknown; [member: string]: unknown }): Promise<void>;
    unregisterTool(name: string): Promise<void>;
  };
  i18n: { t(key: string, ...values: unknown[]): string; onLangChanged(listener: () => void): () => void };
}

interface Labels {
  label: string;
  tooltip: string;
}

interface TaskPlugin<FieldName extends string> {
  taskType: string;
  buttonId: string;
  commandId: string;
  toolName: string;
  /** The JSON Schema of what the assistant gives; it becomes the task's payload as it is. */
  toolParameters: { required: string[]; properties: object };
  /** What the keys of the plug-in's texts begin with. */
  texts: string;
  hasSubtitle?: boolean;
  /** In the order in which they stand in the form. */
  fields: Readonly<Record<FieldName, FormField>>;
  /** Null when something is missing that the task needs. */
  readPayload(values: Readonly<Record<FieldName, string>>): object | null;
}

/**
 * Lets the user, with a form, and the assistant, with a tool, hand out tasks of one type. Answers how to take all that
 * away again.
 */
export async function offerTask<FieldName extends string>(
  api: TaskApi,
  plugin: TaskPlugin<FieldName>,
): Promise<() => Promise<void>> {
  const { taskType, buttonId, commandId, toolName, toolParameters } = plugin;
  const text = (name: string, ...values: unknown[]) => api.i18n.t(`${plugin.texts}.${name}`, ...values);
  const labels = () => ({ label: text("name"), tooltip: text("tooltip") });
  const createTask = (payload: unknown) => api.tasks.create({ type: taskType, payload });
  let closeForm = () => {};

  const button = api.ui.addToolbarButton({ id: buttonId, ...labels(), onClick: openForm });
  const command = api.ui.addCommand({ id: commandId, label: text("name"), handler: openForm });
  await api.agent.registerTool({
    name: toolName,
    description: text("tool"),
    effect: "asset-write",
    riskLevel: "L2",
    idempotency: "none",
    parameters: { type: "object", additionalProperties: false, ...toolParameters },
    handler: createTask,
  });
  const stopTranslating = api.i18n.onLangChanged(() => {
    if (button) Object.assign(button, labels());
    if (command) command.label = text("name");
  });

  return async () => {
    stopTranslating();
    closeForm();
    api.ui.removeCommand(commandId);
    await api.agent.unregisterTool(toolName).catch(() => {}); // what is left goes with the plug-in
  };

  function openForm(): void {
    closeForm();
    closeForm = openTaskForm({
      texts: {
        title: text("title"),
        subtitle: plugin.hasSubtitle ? text("subtitle") : "",
        close: text("close"),
        submit: text("submit"),
      },
      fields: plugin.fields,
      translate: api.i18n.t,
      submit,
      reportLate: (failure) => api.ui.notify(failure, "error"),
    });
  }

  /** Answers what is wrong, or null. */
  async function submit(values: Readonly<Record<FieldName, string>>): Promise<string | null> {
    const payload = plugin.readPayload(values);
    if (!payload) return text("required");
    try {
      const { taskId } = await createTask(payload);
      api.ui.notify(text("queued", taskId), "success");
      return null;
    } catch (error) {
      return text("failed", (error as Error).message);
    }
  }
}
