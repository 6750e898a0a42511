import { standsNow } from "../drawn-anew.ts";
import { isShown } from "./visibility.ts";

const CONTROLS =
  "a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [tabindex]";

interface FocusTrap {
  focusBefore: Element | null;
  keepInside: (event: KeyboardEvent) => void;
}

const traps = new WeakMap<HTMLElement, FocusTrap>();
const clickable = new WeakSet<HTMLElement>();

/** Moves the focus into an element and keeps Tab inside it until `releaseFocus`. */
export function trapFocus(element: HTMLElement | null): void {
  if (!element || traps.has(element)) return;
  const keepInside = (event: KeyboardEvent) => keepTabInside(element, event);
  traps.set(element, { focusBefore: document.activeElement, keepInside });
  element.addEventListener("keydown", keepInside);
  const [first] = focusableControls(element);
  if (!first && element.tabIndex < 0) element.tabIndex = -1;
  (first ?? element).focus();
}

/** Ends the trap and gives the focus back to where it was. */
export function releaseFocus(element: HTMLElement | null): void {
  const trap = element && traps.get(element);
  if (!trap) return;
  element.removeEventListener("keydown", trap.keepInside);
  traps.delete(element);
  const { focusBefore } = trap;
  // The page itself can't be focused. Left alone, a control that is hidden now would still get the next keys.
  if (focusBefore === document.body) (document.activeElement as HTMLElement | null)?.blur();
  else if (focusBefore) giveFocusBack(focusBefore as HTMLElement);
}

/** Some buttons only show while something around them has the focus, so that gets it first. */
export function giveFocusBack(former: HTMLElement, options?: FocusOptions): void {
  const element = standsNow(former);
  element.focus(options);
  if (document.activeElement === element) return;
  element.parentElement?.closest<HTMLElement>("[tabindex]")?.focus(options);
  element.focus(options);
}

/** Lets Enter and Space click an element that is no button by itself. */
export function makeKeyboardClickable(element: HTMLElement | null): void {
  if (!element || clickable.has(element)) return;
  clickable.add(element);
  if (!element.hasAttribute("tabindex")) element.tabIndex = 0;
  if (!element.hasAttribute("role")) element.setAttribute("role", "button");
  element.addEventListener("keydown", (event) => {
    if (event.target !== element || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    element.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true }));
  });
}

function keepTabInside(element: HTMLElement, event: KeyboardEvent): void {
  if (event.key !== "Tab") return;
  const controls = focusableControls(element);
  const first = controls[0];
  const last = controls.at(-1);
  const focused = document.activeElement as HTMLElement;
  // What is focused without being a control, such as a dialog's own box, lies before the first one.
  const leavesAtStart = event.shiftKey && (focused === first || !controls.includes(focused));
  const target = leavesAtStart ? last : !event.shiftKey && focused === last ? first : undefined;
  if (!target) return;
  event.preventDefault();
  target.focus();
}

function focusableControls(element: HTMLElement): HTMLElement[] {
  return [...element.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    (control) => control.getAttribute("tabindex") !== "-1" && isShown(control),
  );
}
