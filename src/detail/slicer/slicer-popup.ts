import type { Slicer } from "../../../common/desktop-records.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { hideBrowserViewForDialog, requestBrowserLayout } from "../../shell/overlays/browser-workspace-visibility.ts";
import { closePopup, openPopup } from "../../shell/overlays/popup.ts";
import { showToast } from "../../shell/toast.ts";
import { isLocalFile, type LocalFile } from "../asset-files.ts";
import { detectInstalledSlicers, rememberSlicer, SYSTEM_SLICER, slicerWithoutQuestion } from "./default-slicer.ts";

const SLICER_FILE = /\.(stl|3mf|obj|step|stp)$/i;
const EDGE_PX = 8;

/** Each opening, launch and dismissal ends whatever went before. */
let generation = 0;
let pendingChoice: ((slicer: string) => Promise<void>) | null = null;

export function canOpenInSlicer(asset: Asset): boolean {
  return Boolean(desktopBridge()?.isDesktop && asset.id) && slicerFiles(asset).length > 0;
}

/** Opens a file of an asset in a slicer, and asks for file and slicer where that isn't clear. */
export function openSlicerPopup(
  asset: Asset,
  anchor?: Element | MouseEvent,
  preferredLocalName?: string,
  alwaysAsk = false,
): void {
  dismiss();
  const ownGeneration = generation;
  const isCurrent = () => generation === ownGeneration;
  if (!canOpenInSlicer(asset)) {
    showToast(translate("modelActions.noLocalFileToOpen"), "error");
    return;
  }
  const popup = byId("slicer-popup");
  const list = byId("slicer-list");
  const systemItem = byId("slicer-default-app");
  if (!popup || !list || !systemItem) return;
  const place = placeOf(anchor);
  const opener = anchor instanceof HTMLElement ? anchor : (document.activeElement as HTMLElement | null);
  let choices = 0;

  const files = slicerFiles(asset);
  const preferred = files.find(({ localName }) => localName === preferredLocalName);
  const only = preferred ?? (files.length === 1 ? files[0] : undefined);
  if (only) void chooseSlicer(only.localName);
  else askForFile();

  function askForFile() {
    systemItem!.hidden = true;
    const labels = files.map((file) => file.name || file.localName);
    const buttons = files.map((file, index) => {
      const isAmbiguous = labels.indexOf(labels[index]!) !== labels.lastIndexOf(labels[index]!);
      const text = isAmbiguous ? file.localName : labels[index]!;
      return createItem("box", text, () => void chooseSlicer(file.localName));
    });
    list!.replaceChildren(...buttons);
    void show("slicer.chooseFile");
  }

  async function chooseSlicer(localName: string) {
    const choice = ++choices;
    const slicers = await detectInstalledSlicers();
    if (!isCurrent() || choice !== choices) return;
    const clear = alwaysAsk ? null : slicerWithoutQuestion(slicers);
    if (clear) await launch(clear, localName, false);
    else askForSlicer(slicers, localName);
  }

  function askForSlicer(slicers: Slicer[], localName: string) {
    const remember = el("input", { type: "checkbox", checked: alwaysAsk });
    pendingChoice = async (slicer) => {
      const isKnown = slicer === SYSTEM_SLICER || slicers.some(({ exe }) => exe === slicer);
      if (isCurrent() && isKnown) await launch(slicer, localName, remember.checked);
    };
    systemItem!.hidden = false;
    systemItem!.onclick = () => openSlicerExe(SYSTEM_SLICER);
    list!.replaceChildren(
      ...slicers.map(({ name, exe }) => createItem("scissors", name, () => openSlicerExe(exe))),
      el("label", { className: "menu-item" }, remember, translate("slicer.remember")),
    );
    void show("html.slicerPopupTitle");
  }

  /** The desktop finds and checks the file by itself: the page names the asset and never a path. */
  async function launch(slicer: string, localName: string, remembers: boolean) {
    dismiss();
    const target = { assetId: asset.id, localName };
    try {
      const bridge = desktopBridge()!;
      const answer = await (slicer === SYSTEM_SLICER
        ? bridge.openInSlicer(target)
        : bridge.openWithSlicer(slicer, target));
      if (!answer?.ok) throw new Error(answer?.error || translate("modelActions.unknownError"));
      if (remembers) rememberSlicer(slicer);
    } catch (error) {
      showToast(translate("modelActions.openFailedPrefix") + errorMessage(error), "error");
    }
  }

  async function show(title: TextKey) {
    const isFree = await hideBrowserViewForDialog();
    if (!isCurrent()) return;
    if (!isFree) {
      dismiss();
      return;
    }
    byId("slicer-popup-title")?.replaceChildren(translateKey(title));
    const isOpen = popup!.classList.contains("show"); // it has asked for the file
    popup!.classList.add("show");
    if (isOpen) placePopup();
    else openPopup(popup!, { opener, place: placePopup, onClose: endPopup });
    (list!.querySelector("button") ?? systemItem)?.focus({ preventScroll: true });
  }

  function placePopup() {
    popup!.style.left = `${clamp(place.x, window.innerWidth - popup!.offsetWidth)}px`;
    popup!.style.top = `${clamp(place.y + 4, window.innerHeight - popup!.offsetHeight)}px`;
  }

  function endPopup() {
    generation += 1;
    pendingChoice = null;
    popup!.classList.remove("show");
    requestBrowserLayout();
  }
}

/** What the open popup does when a slicer is chosen. */
function openSlicerExe(slicer: string): void {
  void pendingChoice?.(slicer);
}

function dismiss(): void {
  generation += 1;
  closePopup(byId("slicer-popup"));
}

function slicerFiles({ files = [] }: Asset): LocalFile[] {
  return files.filter(isLocalFile).filter(({ localName }) => SLICER_FILE.test(localName));
}

function createItem(iconName: string, text: string, onClick: () => void): HTMLElement {
  const label = el("span", { className: "cut", dir: "auto" }, text);
  const item = el("button", { type: "button", className: "menu-item" }, icon(iconName), label);
  item.addEventListener("click", onClick);
  return item;
}

function placeOf(anchor?: Element | MouseEvent): { x: number; y: number } {
  if (anchor instanceof Element) {
    const { left, bottom } = anchor.getBoundingClientRect();
    return { x: left, y: bottom };
  }
  return anchor ? { x: anchor.clientX, y: anchor.clientY } : { x: 12, y: 12 };
}

const clamp = (place: number, end: number) => Math.max(EDGE_PX, Math.min(place, end - EDGE_PX));

declare global {
  interface Window {
    openSlicerExe?: typeof openSlicerExe;
    showSlicerPopup?: () => void;
  }
}
window.openSlicerExe = openSlicerExe;
window.showSlicerPopup = () => byId("open-slicer-btn")?.click();
