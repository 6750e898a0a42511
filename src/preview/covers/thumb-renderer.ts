import type { PreviewKind } from "../../../common/format-capabilities.ts";
import type { HandlerRegistry } from "../../shell/assets/format-registry.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { el } from "../../shell/element.ts";
import { createCheckedHandlers } from "../checked-handlers.ts";
import { archiveMatchOf, previewRoute } from "../preview-address.ts";
import { type MeshFile, type MeshFormat, type PackedMesh, readMeshesOnce } from "../read-meshes.ts";
import { upAxisOf } from "../up-axis.ts";
import { drawInSquare } from "./picture-in-square.ts";
import type { ThumbnailLook, ThumbnailStudio } from "./thumbnail-studio.ts";

const defaultThumbnailSize = 220;
const JPEG_QUALITY = 0.82;

/** What a thumbnail shows: a model, or a picture that stands for it; null when the file has neither. */
type ThumbnailSubject = { meshes: readonly PackedMesh[] } | { picture: HTMLImageElement; background: string } | null;
type LoadThumbnailSubject = (url: string, extension: string, signal?: AbortSignal) => Promise<ThumbnailSubject>;

const handlers = createCheckedHandlers<LoadThumbnailSubject>("thumbnail");
const thumbnailHandlerRegistry: HandlerRegistry<LoadThumbnailSubject> = handlers.registry;

registerThumbnailHandler("mesh", ["stl", "obj", "ply", "gltf", "glb", "dae", "fbx", "3ds"], loadMeshFile);
registerThumbnailHandler("three_mf", ["3mf"], loadParts("/api/3mf-parts"));
registerThumbnailHandler("backend_cad", ["amf"], loadParts("/api/amf-mesh"));
registerThumbnailHandler("backend_cad", ["step", "stp", "igs", "iges", "fcstd", "3dm"], loadParts("/api/cad-mesh"));
registerThumbnailHandler("toolpath", ["gcode", "gco"], loadSlicerPicture);
registerThumbnailHandler("vector", ["dxf"], loadDrawing("/api/dxf-svg"));
registerThumbnailHandler("vector", ["plt"], loadDrawing("/api/plt-svg"));
registerThumbnailHandler("usd", ["usd", "usda", "usdc", "usdz"], loadMeshFile);
if (!handlers.isValid()) throw new Error("thumbnail_handler_registry_mismatch");

let studio: Promise<ThumbnailStudio | null> | undefined;

/** A square JPEG of a 3D file as a data URL; null when it can't be pictured, for whatever reason. */
export async function renderThumbnail(
  url: string,
  extension: string,
  size = defaultThumbnailSize,
  signal?: AbortSignal,
  look?: ThumbnailLook,
): Promise<string | null> {
  studio ??= openStudio();
  const opened = await studio;
  if (!opened) return null;
  try {
    const { task } = dispatchThumbnailHandler(extension, url, thumbnailHandlerRegistry, signal);
    const subject = await task;
    if (!subject) return null;
    if ("picture" in subject) return drawInSquare(subject.picture, size, { ...subject, quality: JPEG_QUALITY });
    return opened.takePicture(subject.meshes, upAxisOf(extension), size, look).toDataURL("image/jpeg", JPEG_QUALITY);
  } catch {
    return null; // the caller has something else to show
  }
}

function registerThumbnailHandler(route: PreviewKind, extensions: readonly string[], load: LoadThumbnailSubject): void {
  for (const extension of extensions) handlers.register(route, extension, load);
}

/** Lets the one that serves the extension load what its thumbnail shows. */
export function dispatchThumbnailHandler(
  extension: string,
  url: string,
  registry = thumbnailHandlerRegistry,
  signal?: AbortSignal,
): { accepted: boolean; error: string | null; task: Promise<ThumbnailSubject> | null } {
  const load = handlers.find(extension, registry);
  if (!load) return { accepted: false, error: "unregistered_thumbnail_handler", task: null };
  return { accepted: true, error: null, task: load(url, extension.toLowerCase(), signal) };
}

async function openStudio(): Promise<ThumbnailStudio | null> {
  try {
    const { createThumbnailStudio } = await import("./thumbnail-studio.ts");
    return createThumbnailStudio();
  } catch (error) {
    console.warn("[ThumbRenderer] WebGL unavailable — offscreen thumbnails disabled:", errorMessage(error));
    return null;
  }
}

async function loadMeshFile(url: string, extension: string, signal?: AbortSignal): Promise<ThumbnailSubject> {
  return subjectOf(await readMeshesOnce(url, extension as MeshFormat, signal));
}

function loadParts(route: string): LoadThumbnailSubject {
  return async (url, _extension, signal) => subjectOf(await readMeshesOnce(previewRoute(route, url), "parts", signal));
}

/** A file of mere points or lines has nothing to show. */
function subjectOf({ meshes }: MeshFile): ThumbnailSubject {
  return meshes.some(({ indices }) => indices.length > 0) ? { meshes } : null;
}

async function loadSlicerPicture(url: string): Promise<ThumbnailSubject> {
  return archiveMatchOf(url) === undefined ? loadPicture(previewRoute("/api/gcode-thumb", url), "#12141c") : null;
}

function loadDrawing(route: string): LoadThumbnailSubject {
  return (url, _extension, signal) => loadPicture(previewRoute(route, url), "#ffffff", signal);
}

/** The background shows where a picture has none: most drawings and many pictures of slicers. */
async function loadPicture(source: string, background: string, signal?: AbortSignal): Promise<ThumbnailSubject> {
  const picture = el("img", { src: source });
  signal?.addEventListener("abort", () => picture.removeAttribute("src")); // that ends the request
  await picture.decode();
  return { picture, background };
}
