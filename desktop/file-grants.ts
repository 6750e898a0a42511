import { statSync } from "node:fs";
import { extname, join, resolve } from "node:path";
import { FORMAT_CAPABILITIES } from "../common/format-capabilities.ts";
import type { ManagedFolders } from "../server/core/managed-folders.ts";
import { listDragFolders } from "../server/formats/drag-folder.ts";
import {
  canonicalDesktopTarget,
  desktopPathSyntax,
  desktopPathWithin,
  isSameDesktopPath,
  type TargetKind,
} from "./desktop-targets.ts";
import type { Dialogs, FrameHandle, MainWindow, Sender } from "./toolkit/platform.ts";

/** What the desktop process wants to do with a path that the page named. A permission for one says nothing on another. */
export type TargetPurpose = keyof typeof QUESTIONS;

export interface FileGrants {
  /**
   * The real path when the desktop process may touch what the page named, else null. Files of the library are free; for
   * others the user must have chosen them in a picker or allows them now, which is asked unless `prompt` is false.
   */
  authorizeDesktopTarget(
    from: Sender,
    target: unknown,
    kind: TargetKind,
    purpose: TargetPurpose,
    prompt?: boolean,
  ): Promise<string | null>;
  /** To be called with each path that the user has chosen in a picker. */
  grantDesktopSelection(from: Sender, selected: string | undefined, purposes: readonly TargetPurpose[]): void;
}

interface FileGrantsOptions {
  dialogs: Dialogs;
  mainWindow: () => MainWindow | null;
  isTrustedAppRenderer: (from: Sender) => boolean;
  folders: DesktopFolders;
  mt: (key: string) => string;
}

/** Absolute paths. The library's own folders lie wherever the settings put them. */
export interface DesktopFolders extends ManagedFolders {
  data: string;
  /** The system's, for temporary files. */
  temp: string;
}

interface DesktopTargetGrant {
  requested: string;
  canonical: string;
  purpose: TargetPurpose;
  /** Whether it covers what lies beneath. */
  directory: boolean;
  window: MainWindow;
  frame: FrameHandle | null;
  expires: number;
}

/** The text that asks the user, by purpose. */
const QUESTIONS = {
  model: "targetModel",
  show: "targetShow",
  drag: "targetDrag",
  archive: "targetArchive",
  extension: "targetExtension",
} as const;

const DESKTOP_MODEL_EXTENSIONS: ReadonlySet<string> = new Set(
  FORMAT_CAPABILITIES.flatMap(({ assetType, extension }) => (assetType === "3d_model" ? [`.${extension}`] : [])),
);
const GRANT_LIFETIME_MS = 300_000;
const MAX_GRANTS = 128;

export function createFileGrants(options: FileGrantsOptions): FileGrants {
  const { dialogs, mainWindow, isTrustedAppRenderer, folders, mt } = options;
  /** From the oldest to the newest. */
  let grants: DesktopTargetGrant[] = [];
  return { authorizeDesktopTarget, grantDesktopSelection };

  async function authorizeDesktopTarget(
    from: Sender,
    target: unknown,
    kind: TargetKind,
    purpose: TargetPurpose,
    prompt = true,
  ): Promise<string | null> {
    if (!isTrustedAppRenderer(from) || !desktopPathSyntax(target)) return null;
    try {
      return await authorize(from, target as string, kind, purpose, prompt);
    } catch {
      return null; // it has gone, can't be read or is something else
    }
  }

  async function authorize(from: Sender, target: string, kind: TargetKind, purpose: TargetPurpose, prompt: boolean) {
    const requested = resolve(target);
    if (!suits(purpose, requested)) return null;
    const roots = desktopManagedRoots(folders, purpose).map((path) => ({
      path,
      seemsToHold: desktopPathWithin(path, requested),
    }));
    const isGranted = findGrant(from, requested, purpose, "requested") !== undefined;

    // Asked before the path is resolved: looking at an unknown network share can already log the user in there.
    const isUnknown = !isGranted && !roots.some((root) => root.seemsToHold);
    if (isUnknown && !(prompt && (await confirm(from, requested, purpose)))) return null;

    const canonical = canonicalDesktopTarget(target, kind);
    if (!suits(purpose, canonical)) return null;
    const places = roots.map((root) => ({ ...root, holds: isHeldBy(root.path, canonical) }));
    // A link that leads out of the library isn't followed, whatever was permitted.
    if (places.some((place) => place.seemsToHold && place.holds === false)) return null;
    if (places.some((place) => place.holds)) return canonical;
    if (isGranted) return findGrant(from, canonical, purpose, "canonical") ? canonical : null;

    if (!prompt) return null;
    const wasShown = isUnknown && isSameDesktopPath(requested, canonical);
    if (!wasShown && !(await confirm(from, canonical, purpose))) return null;
    remember(from, { requested, canonical, purpose, directory: false });
    return canonical;
  }

  function grantDesktopSelection(from: Sender, selected: string | undefined, purposes: readonly TargetPurpose[]): void {
    if (selected === undefined) return;
    try {
      const canonical = canonicalDesktopTarget(selected, "any");
      const isFolder = statSync(canonical).isDirectory();
      for (const purpose of purposes) {
        const directory = isFolder && purpose !== "extension";
        remember(from, { requested: resolve(selected), canonical, purpose, directory });
      }
    } catch {
      // What has gone again needs no permission.
    }
  }

  /** The newest permission that covers the path in the given form. Those that are over are dropped. */
  function findGrant(from: Sender, path: string, purpose: TargetPurpose, form: "requested" | "canonical") {
    const now = Date.now();
    grants = grants.filter(
      (grant) => grant.expires > now && grant.window === mainWindow() && grant.frame === from.frame,
    );
    return grants.findLast((grant) => {
      const covers = grant.directory ? desktopPathWithin : isSameDesktopPath;
      return grant.purpose === purpose && covers(grant[form], path);
    });
  }

  function remember(
    from: Sender,
    grant: Pick<DesktopTargetGrant, "requested" | "canonical" | "purpose" | "directory">,
  ) {
    const window = mainWindow();
    if (!window || !isTrustedAppRenderer(from)) return;
    if (grants.length >= MAX_GRANTS) grants.shift();
    grants.push({ ...grant, window, frame: from.frame, expires: Date.now() + GRANT_LIFETIME_MS });
  }

  async function confirm(from: Sender, path: string, purpose: TargetPurpose): Promise<boolean> {
    const pressed = await dialogs.message(mainWindow(), {
      type: "warning",
      title: mt("targetTitle"),
      message: mt(QUESTIONS[purpose]),
      detail: path,
      buttons: [mt("targetAllow"), mt("targetCancel")],
      defaultId: 1,
      cancelId: 1,
    });
    // The page may have been left while the box was open.
    return pressed === 0 && isTrustedAppRenderer(from);
  }
}

/** Where the user's browser extensions lie, a folder each. */
export function getExtRoot({ data }: DesktopFolders): string {
  return join(data, "extensions");
}

/** The folders whose files need no permission for the purpose. They may be missing. */
function desktopManagedRoots(folders: DesktopFolders, purpose: TargetPurpose): string[] {
  if (purpose === "extension") return [getExtRoot(folders)];
  try {
    return [folders.downloads, ...listDragFolders(folders.temp)];
  } catch {
    return [folders.downloads]; // the temporary folder is out of reach, as on a drive that is gone
  }
}

/** Only models may go to the programs that open models. */
function suits(purpose: TargetPurpose, path: string): boolean {
  return purpose !== "model" || DESKTOP_MODEL_EXTENSIONS.has(extname(path).toLowerCase());
}

/** Whether the path really lies in the root; undefined when there is no such folder. */
function isHeldBy(root: string, canonical: string): boolean | undefined {
  let folder: string;
  try {
    folder = canonicalDesktopTarget(root, "directory");
  } catch {
    return undefined;
  }
  return desktopPathWithin(folder, canonical);
}
