import { offerTask, type TaskApi } from "../shared/task-plugin.ts";

/** Has the texts written with which a marketplace offers a product. */
export function activate(api: TaskApi) {
  return offerTask(api, {
    taskType: "commerce.seo",
    buttonId: "seo-optimizer",
    commandId: "seo-create-task",
    toolName: "seo.createTask",
    toolParameters: {
      required: ["title"],
      properties: {
        title: { type: "string" },
        details: { type: "string" },
        marketplace: { type: "string" },
        language: { type: "string" },
      },
    },
    texts: "seo",
    fields: {
      title: { label: "seo.product", kind: "text" },
      details: { label: "seo.details", kind: "lines", rows: 6 },
      marketplace: { label: "seo.market", kind: "text", value: "Amazon" },
      language: { label: "seo.language", kind: "text", value: "English" },
    },
    readPayload({ title, details, marketplace, language }) {
      if (!title.trim()) return null;
      return {
        title: title.trim(),
        details: details.trim(),
        marketplace: marketplace.trim(),
        language: language.trim(),
        outputs: ["title", "sellingPoints", "description", "keywords"],
      };
    },
  });
}
