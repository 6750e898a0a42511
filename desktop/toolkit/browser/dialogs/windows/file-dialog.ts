import koffi from "koffi";
import type { Picker } from "../../../platform.ts";
import { callMethod, createObject, type Method, WindowsFailure } from "./com-object.ts";

/** FOS_FORCEFILESYSTEM: only what has a path. */
const WITH_PATH = 0x40;
const PICKS: Record<Picker["pick"], number> = {
  file: 0,
  folder: 0x20, // FOS_PICKFOLDERS
  folders: 0x20 | 0x200, // and FOS_ALLOWMULTISELECT
};
const FILE_SYSTEM_PATH = 0x80058000; // SIGDN_FILESYSPATH
const CANCELLED = 0x800704c7;

/** Of IFileOpenDialog. */
const DIALOG = {
  show: { place: 3, takes: ["void *"] },
  setFileTypes: { place: 4, takes: ["uint32", "FileType *"] },
  setOptions: { place: 9, takes: ["uint32"] },
  getOptions: { place: 10, gives: "uint32" },
  setTitle: { place: 17, takes: ["str16"] },
  getResults: { place: 27, gives: "void *" },
} satisfies Record<string, Method>;

/** Of IShellItemArray, and of IShellItem. */
const CHOSEN = {
  getCount: { place: 7, gives: "uint32" },
  getItemAt: { place: 8, takes: ["uint32"], gives: "void *" },
} satisfies Record<string, Method>;
const GET_DISPLAY_NAME: Method = { place: 5, takes: ["uint32"], gives: "void *" };

koffi.struct("FileType", { name: "str16", patterns: "str16" });

/** Lets the user choose in Windows' own dialog. Answers paths; none when it was cancelled. */
export function choosePaths(owner: bigint, { title, pick, filter }: Picker): string[] {
  const dialog = createObject("dc1c5a9c-e88a-4dde-a5a1-60f82a20aef7", "d57c7288-d4ad-4768-be02-9d969532d960");
  const usual = Number(callMethod(dialog, DIALOG.getOptions));
  callMethod(dialog, DIALOG.setOptions, usual | WITH_PATH | PICKS[pick]);
  callMethod(dialog, DIALOG.setTitle, title);
  if (filter) {
    const patterns = filter.extensions.map((extension) => `*.${extension}`).join(";");
    callMethod(dialog, DIALOG.setFileTypes, 1, [{ name: filter.name, patterns }]);
  }
  try {
    callMethod(dialog, DIALOG.show, owner);
  } catch (error) {
    if (error instanceof WindowsFailure && error.result === CANCELLED) return [];
    throw error;
  }
  return pathsOf(callMethod(dialog, DIALOG.getResults));
}

function pathsOf(chosen: bigint): string[] {
  const count = Number(callMethod(chosen, CHOSEN.getCount));
  return Array.from({ length: count }, (_, index) => {
    const item = callMethod(chosen, CHOSEN.getItemAt, index);
    return koffi.decode.string16(callMethod(item, GET_DISPLAY_NAME, FILE_SYSTEM_PATH));
  });
}
