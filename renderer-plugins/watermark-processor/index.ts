import { readPathList } from "../shared/path-list.ts";
import { offerTask, type TaskApi } from "../shared/task-plugin.ts";

/** Has a text or a logo laid over pictures. */
export function activate(api: TaskApi) {
  return offerTask(api, {
    taskType: "image.watermark",
    buttonId: "watermark-processor",
    commandId: "watermark-create-task",
    toolName: "watermark.createTask",
    toolParameters: {
      required: ["inputPaths"],
      properties: {
        inputPaths: { type: "array", items: { type: "string" } },
        text: { type: "string" },
        logoPath: { type: "string" },
        position: { type: "string" },
        color: { type: "string" },
        opacity: { type: "number" },
        fontSize: { type: "number" },
        logoScale: { type: "number" },
      },
    },
    texts: "watermark",
    hasSubtitle: true,
    fields: {
      images: { label: "watermark.images", kind: "lines", rows: 5 },
      text: { label: "watermark.text", kind: "text" },
      logoPath: { label: "watermark.logo", kind: "text" },
      position: {
        label: "watermark.position",
        kind: "choice",
        value: "bottom-right",
        choices: { "bottom-right": "↘", "bottom-left": "↙", "top-right": "↗", "top-left": "↖", center: "●" },
      },
      opacity: { label: "watermark.opacity", kind: "number", value: 50, min: 0, max: 100 },
      fontSize: { label: "watermark.size", kind: "number", value: 36, min: 8, max: 240 },
      color: { label: "watermark.color", kind: "color", value: "#ffffff" },
      logoScale: { label: "watermark.logoScale", kind: "number", value: 18, min: 3, max: 80 },
    },
    readPayload(values) {
      const inputPaths = readPathList(values.images);
      const text = values.text.trim();
      const logoPath = values.logoPath.trim();
      if (inputPaths.length === 0 || (!text && !logoPath)) return null;
      return {
        inputPaths,
        text,
        logoPath,
        position: values.position,
        opacity: Number(values.opacity) / 100,
        fontSize: Number(values.fontSize),
        color: values.color,
        logoScale: Number(values.logoScale),
      };
    },
  });
}
