import koffi from "koffi";

const ABOVE_ALL_OTHERS = 0x8; // WS_EX_TOPMOST
const WITHOUT_FRAME = 0x80000000; // WS_POPUP
const SCREEN_WIDTH = 0; // SM_CXSCREEN
const SCREEN_HEIGHT = 1; // SM_CYSCREEN

/**
 * A window that nobody sees, to be the dialog's owner. Windows lets no process in the background bring a window forward,
 * but whatever belongs to this one stays above the others. File dialogs open where it begins.
 */
export function openDialogOwner(): bigint {
  const user32 = koffi.load("user32.dll");
  const setProcessDPIAware = user32.func("int __stdcall SetProcessDPIAware()");
  const getSystemMetrics = user32.func("int __stdcall GetSystemMetrics(int what)");
  const createWindow = user32.func(
    "void * __stdcall CreateWindowExW(uint32 look, str16 kind, str16 title, uint32 style, int x, int y, int width, int height, void *owner, void *menu, void *program, void *data)",
  );
  setProcessDPIAware(); // else the dialog is drawn small, and blown up on a fine screen
  const [x, y] = [SCREEN_WIDTH, SCREEN_HEIGHT].map((size) => Math.floor(getSystemMetrics(size) / 5));
  const owner = createWindow(ABOVE_ALL_OTHERS, "Static", "", WITHOUT_FRAME, x, y, 0, 0, null, null, null, null);
  if (!owner) throw new Error("Windows opened no window for it.");
  return owner;
}
