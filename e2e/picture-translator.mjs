// A program beside Plivora that translates the text of pictures. It reaches the tasks over HTTP.
import { createOcrTranslationComposition } from "../dist/server/workers/ocr-translation-composition.js";

const [, , address, scriptPath] = process.argv;
const reportAs = (end) => (workerId, taskId, report) => post(`/api/workers/${workerId}/tasks/${taskId}/${end}`, report);
const translator = createOcrTranslationComposition({
  runtime: {
    registerWorker: (registration) => post("/api/workers/register", registration),
    heartbeat: (workerId) => post(`/api/workers/${workerId}/heartbeat`, {}),
    leaseTask,
    renewLease: reportAs("renew"),
    updateProgress: reportAs("progress"),
    completeTask: reportAs("complete"),
    failTask: reportAs("fail"),
    cancelTask: reportAs("cancelled"),
  },
  executablePath: process.execPath,
  scriptPath,
  intervalMs: 100,
});
translator.start();
setInterval(() => {}, 60_000); // the translator alone keeps no program alive

async function leaseTask(workerId, terms) {
  const leased = await post(`/api/workers/${workerId}/lease`, terms);
  // As if somebody had thought better of it at this very moment.
  if (leased?.task.payload.jobId === "unwanted") await post(`/api/v1/tasks/${leased.task.taskId}/cancel`, {});
  return leased;
}

async function post(path, body) {
  const answer = await fetch(address + path, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  });
  if (!answer.ok) throw new Error(await answer.text());
  return answer.status === 204 ? null : answer.json();
}
