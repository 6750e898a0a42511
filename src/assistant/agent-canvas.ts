import { textOrEmpty } from "../../common/exact-record.ts";
import { byId } from "../shell/element.ts";
import type { ServerEvent } from "../shell/events/sse-bus.ts";
import { tField, translate } from "../shell/i18n.ts";
import { isShown } from "../shell/overlays/visibility.ts";
import { findCard } from "./asset-cards.ts";

interface Point {
  x: number;
  y: number;
}

/** What the window's listeners call. They are bound once, even when the page's modules are loaded a second time. */
interface CanvasOwner {
  resize: () => void;
  agent: (event: ServerEvent) => void;
  workflow: (event: ServerEvent) => void;
  model: (event: ServerEvent) => void;
}

const UPDATE_COLOR = "#6366f1";
const CREATION_COLOR = "#22c55e";
const DELETION_COLOR = "#ef4444";

const CURSOR_TRAVEL_MS = 380;
const CURSOR_SHOWN_FOR_MS = 2800;
const LABEL_MS = 770;
const LABEL_RISE_PX = 46;
const OUTLINE_MARGIN_PX = 14;
const OUTLINE_FADE_MS = 2000;
const MAX_LINKS = 6;
const MAX_GROUP_LABEL_LENGTH = 16;

const layer = svg("svg", { id: "agent-canvas", "aria-hidden": "true", hidden: "" });
const cursor = svg("g", { class: "agent-cursor", hidden: "" });
cursor.append(
  svg("circle", { class: "ring", r: 18 }),
  svg("circle", { class: "disc", r: 20 }),
  svg("circle", { class: "centre", r: 3 }),
);
let cursorPlace: Point | null = null;
let cursorTimer: ReturnType<typeof setTimeout> | undefined;
/** By the two ids, whichever was named first. */
const links = new Map<string, { ids: readonly [string, string]; line: SVGElement }>();
/** Each places one frame anew. */
const outlines = new Set<() => void>();
const highlights = new Map<string, ReturnType<typeof setTimeout>>();

/** Draws over the library what the assistant does there: nothing of it can be clicked. */
export function initAgentCanvas(): void {
  for (const other of document.querySelectorAll("#agent-canvas")) if (other !== layer) other.remove();
  if (layer.isConnected) {
    clearAgentCanvas();
    return;
  }
  layer.append(cursor);
  document.body.append(layer);
  bindAgentCanvasEvents();
}

/** Has a card glow for a while. */
export function pulseCard(assetId: string, color: string, durationMs: number): void {
  const card = findCard(assetId);
  if (!card) return;
  clearTimeout(highlights.get(assetId));
  card.style.setProperty("--agent-highlight", color);
  card.classList.add("agent-highlight");
  highlights.set(
    assetId,
    setTimeout(() => endHighlight(assetId), durationMs),
  );
}

function bindAgentCanvasEvents(): void {
  const handlers: CanvasOwner = { resize: followCards, agent: showSuggestion, workflow: showStep, model: showChange };
  if (window.__plivoraAgentCanvasOwnerV1) {
    Object.assign(window.__plivoraAgentCanvasOwnerV1, handlers);
    return;
  }
  const owner = handlers;
  window.__plivoraAgentCanvasOwnerV1 = owner;
  window.addEventListener("resize", () => owner.resize());
  const library = byId("card-grid")?.parentElement;
  if (library) {
    new MutationObserver(() => owner.resize()).observe(library, { childList: true });
    new ResizeObserver(() => owner.resize()).observe(library);
  }
  for (const family of ["agent", "workflow", "model"] as const) {
    document.addEventListener(`sse:${family}`, (event) => owner[family]((event as CustomEvent<ServerEvent>).detail));
  }
}

function showChange({ type, payload, actorType, source }: ServerEvent): void {
  const id = textOrEmpty(payload.id);
  if (!id) return;
  if (type === "model.updated") {
    const isAgent = actorType === "agent" || source === "agent";
    moveAgentCursorToCard(id, isAgent ? labelOfChange(payload.fields) : translate("copilot.actionLabel.updated"));
    pulseCard(id, UPDATE_COLOR, 1800);
  }
  if (type === "model.created") {
    pulseCard(id, CREATION_COLOR, 2200);
    const card = placeOfCard(id);
    if (card) floatCanvasLabel({ x: centreOf(card).x, y: card.top - 8 }, translate("agentCanvas.newLabel"));
  }
  if (type === "model.deleted") pulseCard(id, DELETION_COLOR, 1500);
}

function labelOfChange(fields: unknown): string {
  const changed = Array.isArray(fields) ? fields : [];
  if (changed.includes("tags")) return translate("copilot.actionLabel.tag");
  if (changed.includes("collectionId")) return translate("copilot.actionLabel.archive");
  if (changed.includes("colorLabel")) return translate("copilot.actionLabel.colorLabel");
  return translate("copilot.actionLabel.updated");
}

function showSuggestion({ type, payload }: ServerEvent): void {
  if (type !== "agent.suggestion") return;
  const ids = Array.isArray(payload.affectedIds) ? payload.affectedIds.map(String) : [];
  const [first] = ids;
  if (first !== undefined && ids.length === 1) {
    moveAgentCursorToCard(first, textOrEmpty(payload.type) || translate("agentCanvas.suggestionLabel"));
    return;
  }
  const label = tField(payload.title) || translate("copilot.relatedAssets");
  outlineCardGroup(ids, label.slice(0, MAX_GROUP_LABEL_LENGTH));
  if (payload.type !== "cluster") return;
  for (const [index, id] of ids.slice(1, MAX_LINKS + 1).entries()) drawCardLink(ids[index]!, id);
}

function showStep({ type, payload }: ServerEvent): void {
  if (type === "workflow.step_done") pulseCard(textOrEmpty(payload.outputId ?? payload.id), CREATION_COLOR, 1500);
  if (type === "workflow.step_failed") pulseCard(textOrEmpty(payload.assetId ?? payload.id), DELETION_COLOR, 1500);
}

/** The agent's cursor travels to a card; there, the label says what happens to it. */
function moveAgentCursorToCard(assetId: string, label = ""): void {
  const card = placeOfCard(assetId);
  if (!card) return;
  const target = centreOf(card);
  cursor.removeAttribute("hidden");
  updateCanvasVisibility();
  const arrived = animateAgentCursor(target);
  if (label) void arrived.then(() => floatCanvasLabel({ x: target.x, y: target.y - 28 }, label));
  clearTimeout(cursorTimer);
  cursorTimer = setTimeout(() => {
    cursor.setAttribute("hidden", "");
    updateCanvasVisibility();
  }, CURSOR_SHOWN_FOR_MS);
}

async function animateAgentCursor(target: Point): Promise<void> {
  const [from, to] = [placed(cursorPlace ?? target), placed(target)];
  cursorPlace = target;
  cursor.style.transform = to;
  const timing = { duration: CURSOR_TRAVEL_MS, easing: "cubic-bezier(0.45, 0, 0.55, 1)" };
  await cursor.animate([{ transform: from }, { transform: to }], timing).finished;
}

function drawCardLink(from: string, to: string, strength = 0.65, lifetimeMs = 25_000): void {
  const key = [from, to].sort().join("--");
  if (links.has(key) || !placeOfCard(from) || !placeOfCard(to)) return;
  const line = svg("line", {
    class: "agent-link",
    "stroke-opacity": Math.max(0.15, strength * 0.55),
    "stroke-width": Math.max(1, strength * 2.5),
  });
  links.set(key, { ids: [from, to], line });
  followCards();
  addFor(line, lifetimeMs, () => links.delete(key));
}

/** Cards move with the window, and with the notices above them; links and frames go with them. */
function followCards(): void {
  for (const place of outlines) place();
  for (const { ids, line } of links.values()) {
    const [from, to] = ids.map(placeOfCard);
    if (!from || !to) continue;
    const [start, end] = [centreOf(from), centreOf(to)];
    setAttributes(line, { x1: start.x, y1: start.y, x2: end.x, y2: end.y });
  }
}

function outlineCardGroup(assetIds: readonly string[], label: string, lifetimeMs = 20_000): void {
  const findCards = () => assetIds.flatMap((id) => placeOfCard(id) ?? []);
  if (findCards().length < 2) return;
  const frame = svg("rect", { rx: OUTLINE_MARGIN_PX });
  const name = svg("text", {});
  name.textContent = label;
  const outline = svg("g", { class: "agent-outline" });
  outline.append(frame, name);
  outlines.add(place);
  place();
  addFor(outline, lifetimeMs, () => outlines.delete(place));
  const timing = { delay: lifetimeMs - OUTLINE_FADE_MS, duration: OUTLINE_FADE_MS, fill: "forwards" } as const;
  outline.animate([{ opacity: 1 }, { opacity: 0 }], timing);

  function place(): void {
    const cards = findCards();
    if (cards.length < 2) return;
    const left = Math.min(...cards.map((card) => card.left)) - OUTLINE_MARGIN_PX;
    const top = Math.min(...cards.map((card) => card.top)) - OUTLINE_MARGIN_PX;
    const width = Math.max(...cards.map((card) => card.right)) + OUTLINE_MARGIN_PX - left;
    const height = Math.max(...cards.map((card) => card.bottom)) + OUTLINE_MARGIN_PX - top;
    setAttributes(frame, { x: left, y: top, width, height });
    setAttributes(name, { x: left + 10, y: top - 5 });
  }
}

/** A word that rises and fades. */
function floatCanvasLabel({ x, y }: Point, text: string): void {
  const label = svg("text", { class: "agent-label", x, y });
  label.textContent = text.startsWith("+") ? text : `+ ${text}`;
  addFor(label, LABEL_MS);
  const end = { transform: `translateY(-${LABEL_RISE_PX}px)`, opacity: 0 };
  label.animate([{ transform: "none", opacity: 1 }, end], { duration: LABEL_MS, fill: "forwards" });
}

function addFor(drawing: SVGElement, lifetimeMs: number, onEnd = () => {}): void {
  if (drawing.classList.contains("agent-label")) layer.append(drawing);
  else cursor.before(drawing);
  updateCanvasVisibility();
  setTimeout(() => {
    drawing.remove();
    onEnd();
    updateCanvasVisibility();
  }, lifetimeMs);
}

function updateCanvasVisibility(): void {
  layer.toggleAttribute("hidden", cursor.hasAttribute("hidden") && layer.childElementCount === 1);
}

function clearAgentCanvas(): void {
  clearTimeout(cursorTimer);
  links.clear();
  outlines.clear();
  for (const assetId of [...highlights.keys()]) endHighlight(assetId);
  cursor.setAttribute("hidden", "");
  layer.replaceChildren(cursor);
  updateCanvasVisibility();
}

function endHighlight(assetId: string): void {
  clearTimeout(highlights.get(assetId));
  highlights.delete(assetId);
  const card = findCard(assetId);
  card?.classList.remove("agent-highlight");
  card?.style.removeProperty("--agent-highlight");
}

/** None while the library is hidden, as it is behind the tabs of the browser. */
function placeOfCard(assetId: string): DOMRect | null {
  const card = findCard(assetId);
  return card && isShown(card) ? card.getBoundingClientRect() : null;
}

function centreOf({ left, top, width, height }: DOMRect): Point {
  return { x: left + width / 2, y: top + height / 2 };
}

function placed({ x, y }: Point): string {
  return `translate(${x}px, ${y}px)`;
}

function svg<Name extends keyof SVGElementTagNameMap>(
  name: Name,
  attributes: Readonly<Record<string, string | number>>,
) {
  const element = document.createElementNS("http://www.w3.org/2000/svg", name);
  setAttributes(element, attributes);
  return element;
}

function setAttributes(element: SVGElement, attributes: Readonly<Record<string, string | number>>): void {
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
}

declare global {
  interface Window {
    __plivoraAgentCanvasOwnerV1?: CanvasOwner;
  }
}
