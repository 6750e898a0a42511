// The drawings are Lucide's, by their own names; only those listed here become part of the page.
const drawings = import.meta.glob<string>(
  [
    "/node_modules/lucide-static/icons/{activity,archive,arrow-left,ban,book-open,bookmark,bot,box,brain}.svg",
    "/node_modules/lucide-static/icons/{car,check,chevron-down,chevron-left,chevron-right,chevrons-right}.svg",
    "/node_modules/lucide-static/icons/{circle,circle-alert,circle-check,circle-x,clipboard,cog,compass,copy}.svg",
    "/node_modules/lucide-static/icons/{download,external-link,eye,factory,file-spreadsheet,file-text,flag}.svg",
    "/node_modules/lucide-static/icons/{flame,flower-2,folder,folder-clock,folder-open,gamepad-2,gem,globe}.svg",
    "/node_modules/lucide-static/icons/{hand,hard-drive,heart,history,home,hourglass,image,inbox,info}.svg",
    "/node_modules/lucide-static/icons/{keyboard,landmark,languages,layers,layout-grid,leaf,library,lightbulb}.svg",
    "/node_modules/lucide-static/icons/{link,list,loader-circle,maximize,minus,monitor,music,package,palette}.svg",
    "/node_modules/lucide-static/icons/{paperclip,pause,paw-print,pencil,pin,pizza,play,plug,plus,printer}.svg",
    "/node_modules/lucide-static/icons/{puzzle,refresh-cw,rocket,rotate-ccw,ruler,scissors,search,settings}.svg",
    "/node_modules/lucide-static/icons/{shopping-bag,skip-forward,skull,sparkles,square,square-check,star,swords}.svg",
    "/node_modules/lucide-static/icons/{tag,trash-2,triangle-alert,type,undo-2,ungroup,user,utensils}.svg",
    "/node_modules/lucide-static/icons/{video,wrench,x,zap}.svg",
  ],
  { eager: true, import: "default", query: "?raw" },
);

/** Our names that differ from the icon set's. */
const renamed: Record<string, string> = { "refresh-cw": "refresh", "trash-2": "trash" };

const icons = new Map(
  Object.entries(drawings).map(([path, drawing]) => {
    const name = path.slice(path.lastIndexOf("/") + 1, -".svg".length);
    return [renamed[name] ?? name, tidy(drawing)];
  }),
);

/** The markup of an icon; empty for an unknown name. */
export function iconSvg(name: string, sizePx: number | string = 16): string {
  const drawing = icons.get(name);
  if (!drawing) {
    console.warn(`[icons] unknown icon: ${name}`);
    return "";
  }
  return drawing.replace('width="24"', `width="${sizePx}"`).replace('height="24"', `height="${sizePx}"`);
}

export function isIconName(name: string): boolean {
  return icons.has(name);
}

/** Fills every element below `root` that names an icon in `data-icon`. */
export function applyIcons(root: ParentNode = document): void {
  for (const element of root.querySelectorAll<HTMLElement>("[data-icon]")) {
    const sizePx = Number.parseInt(element.dataset.iconSize ?? "", 10) || 16;
    element.innerHTML = iconSvg(element.dataset.icon ?? "", sizePx);
  }
}

export function initIcons(): void {
  applyIcons();
}

declare global {
  interface Window {
    refreshIcons: () => void;
  }
}
window.refreshIcons = () => applyIcons();

/** One line without the licence comment, hidden from screen readers: the control beside it carries the name. */
function tidy(drawing: string): string {
  return drawing
    .slice(drawing.indexOf("<svg"))
    .trim()
    .replace(/>\s+</g, "><")
    .replace(/\s+/g, " ")
    .replace('class="', 'aria-hidden="true" class="icon ');
}
