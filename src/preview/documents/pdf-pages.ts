import type { PDFDocumentProxy, RenderTask } from "pdfjs-dist";
import workerAddress from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import { el } from "../../shell/element.ts";

/** Shows the pages of a PDF file below one another. Only those near the visible part are drawn, however many there are. */
export async function createPdfPages(url: string, signal: AbortSignal): Promise<HTMLElement> {
  const document = await openDocument(url, signal);
  const area = el("div", { className: "pdf-pages", tabIndex: 0 });
  const { width, height } = (await document.getPage(1)).getViewport({ scale: 1 });
  const pages = new Map<Element, PdfPage>();
  for (let number = 1; number <= document.numPages; number++) {
    const page = createPage(document, number, width / height);
    pages.set(page.root, page);
  }
  area.append(...pages.keys());

  const nearness = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) pages.get(target)?.setNear(isIntersecting);
    },
    { root: area, rootMargin: "100%" },
  );
  for (const root of pages.keys()) nearness.observe(root);
  const sizes = new ResizeObserver(() => {
    for (const page of pages.values()) page.keepSharp();
  });
  sizes.observe(area);
  signal.addEventListener("abort", () => {
    nearness.disconnect();
    sizes.disconnect();
  });
  return area;
}

async function openDocument(url: string, signal: AbortSignal): Promise<PDFDocumentProxy> {
  const { getDocument, GlobalWorkerOptions } = await import("pdfjs-dist");
  signal.throwIfAborted();
  GlobalWorkerOptions.workerSrc = workerAddress;
  const loading = getDocument({
    url,
    cMapUrl: "/pdf/cmaps/",
    standardFontDataUrl: "/pdf/standard_fonts/",
    wasmUrl: "/pdf/wasm/",
    useWasm: false, // the window's rules forbid it
    isEvalSupported: false,
  });
  signal.addEventListener("abort", () => void loading.destroy());
  return loading.promise;
}

type PdfPage = ReturnType<typeof createPage>;

/** The page takes its room at once; its own proportions are known when it is drawn for the first time. */
function createPage(document: PDFDocumentProxy, number: number, likelyRatio: number) {
  const root = el("div", { className: "pdf-page", style: `aspect-ratio: ${likelyRatio}` });
  let isNear = false;
  let drawnWidth = 0;
  let drawing: RenderTask | null = null;
  return { root, setNear, keepSharp };

  function setNear(isNearNow: boolean): void {
    isNear = isNearNow;
    if (isNear) {
      keepSharp();
      return;
    }
    drawing?.cancel();
    drawnWidth = 0;
    root.replaceChildren();
  }

  /** Draws the page as sharply as its width allows; an older picture stays until then. */
  function keepSharp(): void {
    const width = Math.round(root.clientWidth * devicePixelRatio);
    if (!isNear || width === 0 || width === drawnWidth) return;
    drawnWidth = width;
    draw(width).catch(() => {}); // it was given up, or is damaged: then the others are still there
  }

  async function draw(width: number): Promise<void> {
    const page = await document.getPage(number);
    if (width !== drawnWidth) return;
    drawing?.cancel();
    const original = page.getViewport({ scale: 1 });
    root.style.aspectRatio = String(original.width / original.height);
    const viewport = page.getViewport({ scale: width / original.width });
    const canvas = el("canvas", { width, height: Math.round(viewport.height) });
    drawing = page.render({ canvas, viewport });
    await drawing.promise;
    root.replaceChildren(canvas);
  }
}
