import type { Question } from "../question.ts";

// The program that shows one question on Windows: its argument is the question, its output the answer, both in JSON. It is
// a process of its own because a dialog holds that up until the user has answered.

try {
  const question: Question = JSON.parse(process.argv[2]!);
  // Loaded here, so that a library that is missing or refused is told in one line, like every other failure.
  const { openDialogOwner } = await import("./dialog-owner.ts");
  const { choosePaths } = await import("./file-dialog.ts");
  const { pressButton } = await import("./task-dialog.ts");
  const owner = openDialogOwner();
  const answer = question.kind === "paths" ? choosePaths(owner, question) : pressButton(owner, question);
  process.stdout.write(JSON.stringify(answer));
} catch (error) {
  process.stderr.write((error as Error).message);
  process.exitCode = 1;
}
