import { fileURLToPath } from "node:url";
import koffi from "koffi";
import { builtFolder } from "../../../../../server/files/built.ts";
import type { Question } from "../question.ts";
import { refuseFailure } from "./com-object.ts";

const MANIFEST = new URL("../desktop/toolkit/browser/dialogs/windows/common-controls.manifest", builtFolder);

const CAN_BE_CLOSED = 0x8; // TDF_ALLOW_DIALOG_CANCELLATION
const BUTTONS_IN_A_LIST = 0x10; // TDF_USE_COMMAND_LINKS
const AS_WIDE_AS_ITS_TEXT = 0x1000000; // TDF_SIZE_TO_CONTENT, which cuts off no path
const ICONS = { warning: 0xffff, error: 0xfffe, info: 0xfffd };
/** Lower numbers are those of Windows' own buttons, of which 2 also stands for a closed dialog. */
const FIRST_BUTTON = 100;

// Without gaps, as Windows has them.
koffi.pack("TaskButton", { id: "int", label: "str16" });
const TaskDialog = koffi.pack("TaskDialog", {
  size: "uint32",
  owner: "void *",
  program: "void *",
  flags: "uint32",
  usualButtons: "uint32",
  title: "str16",
  icon: "uintptr_t",
  instruction: "str16",
  content: "str16",
  buttonCount: "uint32",
  buttons: "TaskButton *",
  defaultButton: "int",
  radioButtonCount: "uint32",
  radioButtons: "void *",
  defaultRadioButton: "int",
  checkBox: "str16",
  details: "str16",
  hideDetails: "str16",
  showDetails: "str16",
  footerIcon: "uintptr_t",
  footer: "str16",
  callback: "void *",
  callbackData: "void *",
  width: "uint32",
});

const noTaskDialog = () => new Error("Windows has no common controls of version 6.");

/** Shows buttons with names of their own in Windows' own dialog. Answers the pressed one, or nothing when it was closed. */
export function pressButton(owner: bigint, question: Exclude<Question, { kind: "paths" }>): string[] {
  const labels = question.kind === "menu" ? question.labels : question.buttons;
  const buttons = labels.map((label, index) => ({ id: FIRST_BUTTON + index, label: label.replaceAll("&", "&&") }));
  const dialog = {
    size: koffi.sizeof(TaskDialog),
    owner,
    flags: CAN_BE_CLOSED | AS_WIDE_AS_ITS_TEXT,
    buttonCount: buttons.length,
    buttons,
    ...(question.kind === "menu" ? { title: "Plivora", flags: CAN_BE_CLOSED | BUTTONS_IN_A_LIST } : textsOf(question)),
  };
  const pressed: [number] = [0];
  refuseFailure(loadTaskDialog()(dialog, pressed, null, null));
  const label = labels[pressed[0] - FIRST_BUTTON];
  return label === undefined ? [] : [label];
}

function textsOf({ type, title, message, detail, defaultId }: Extract<Question, { kind: "buttons" }>) {
  // The instruction is written large, so a text that stands alone is none.
  const texts = detail ? { instruction: message, content: detail } : { content: message };
  return { ...texts, title, icon: ICONS[type], defaultButton: FIRST_BUTTON + defaultId };
}

/** Only version 6 of the library has it, and a program gets an older one unless its manifest asks for that. */
function loadTaskDialog() {
  const kernel32 = koffi.load("kernel32.dll");
  const Context = koffi.struct("Context", {
    size: "uint32",
    flags: "uint32",
    manifest: "str16",
    processor: "uint16",
    language: "uint16",
    folder: "str16",
    resource: "str16",
    program: "str16",
    module: "void *",
  });
  const create = kernel32.func("intptr_t __stdcall CreateActCtxW(Context *context)");
  const activate = kernel32.func("int __stdcall ActivateActCtx(intptr_t context, _Out_ uintptr_t *cookie)");
  const context = create({ size: koffi.sizeof(Context), manifest: fileURLToPath(MANIFEST) });
  if (Number(context) === -1 || !activate(context, [0])) throw noTaskDialog();
  const types = "const TaskDialog *dialog, _Out_ int *button, void *radioButton, void *checkBox";
  return koffi.load("comctl32.dll").func(`int32 __stdcall TaskDialogIndirect(${types})`);
}
