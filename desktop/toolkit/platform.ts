import type { BrowserExtension } from "../../common/desktop-records.ts";
import type { OsEncryption } from "../../server/core/secret-store.ts";

/**
 * Everything that the desktop process gets from a desktop toolkit. Only the folders beside this file know a toolkit;
 * whatever else needs a window, a dialog or a message from the page asks for it here.
 */
export interface DesktopPlatform {
  readonly app: DesktopApp;
  readonly session: WebSession;
  readonly bridge: PageBridge;
  readonly dialogs: Dialogs;
  readonly shell: SystemShell;
  /**
   * Drags a file out of the page, to be called while the page's own drag gesture lasts. `icon` is a PNG. Null where the
   * toolkit can't do that.
   */
  readonly startDrag: ((owner: PageHandle, file: string, icon: Uint8Array) => void) | null;
  /** Those that the window's pages have. Null where the toolkit has none. */
  readonly extensions: BrowserExtensions | null;
  /** Null where there is none. To find out can take a moment, but the user is asked nothing. */
  openEncryption(): Promise<OsEncryption | null>;
  /** Null where no page of another site can lie over a window. */
  openTabBrowser(): Promise<TabBrowser | null>;
  /** Channels that are handled by then are open to the window's page. */
  createWindow(options: WindowOptions): Promise<MainWindow>;
  /** Opens at the mouse; resolves when it has closed again. */
  popupMenu(owner: PageHandle, items: readonly MenuItem[]): Promise<void>;
  /**
   * Puts an icon into the tray, now or as soon as the desktop has one. Answers whom to ask for it: null while the icon
   * can't be seen, and always where there is no tray.
   */
  createTray(options: TrayOptions): () => Tray | null;
  /** Null where nothing is installed that could be replaced. */
  readonly updates: UpdateClient | null;
}

/** Takes back what was registered. */
type Off = () => void;

interface Size {
  width: number;
  height: number;
}

export interface Rect extends Size {
  x: number;
  y: number;
}

// ---------- the program ----------

export interface DesktopApp {
  readonly version: string;
  /** Whether this is an installed program, not a build in its sources. */
  readonly packaged: boolean;
  /** Such as "zh-CN". */
  readonly locale: string;
  readonly folders: {
    /** The user's own, for this program. */
    readonly userData: string;
    readonly temp: string;
  };
  /** Fails when no window can be shown. */
  ready(): Promise<void>;
  /**
   * True: held until this process quits or ends, however it ends. False: another process holds it, and `data` went to its
   * "second-instance". Locks of different folders never meet.
   */
  lock(folder: string, data: Record<string, string>): Promise<boolean>;
  /**
   * Tells "before-quit", closes the window without asking and ends the process. Closing the window alone doesn't end it.
   * The process waits for the `lastWords`; by then it holds no lock, and another launch can open its window. To quit once
   * more cuts them short.
   */
  quit(lastWords?: () => Promise<void>): void;
  on(event: "before-quit", callback: () => void): Off;
  /** The data comes from outside and can be anything. */
  on(event: "second-instance", callback: (data: unknown) => void): Off;
  /** The process behind a page, of the window or of a tab, has ended by itself. The reason is a text, if there is one. */
  on(event: "page-gone", callback: (reason: unknown) => void): Off;
}

// ---------- the window and its page ----------

export interface WindowOptions extends Size {
  minWidth: number;
  minHeight: number;
  title: string;
  /** The path of a picture. */
  icon: string;
  /** Such as "http://127.0.0.1:3456". The bridge and the header rules exist for its pages only. */
  origin: string;
  /**
   * The path of a built script that runs before the page's own, in the main frame of that origin only. It finds
   * `desktopToolkit` there, which `page/page-toolkit.d.ts` describes.
   */
  pageScript: string;
}

/**
 * Appears with its first page. Its pages can open no further windows and embed no guests, and have no browser's menu. No
 * key reloads them while something would be lost, and none leads back to what was there before `load`.
 */
export interface MainWindow {
  readonly page: PageHandle;
  readonly destroyed: boolean;
  load(url: string): Promise<void>;
  hide(): void;
  /** Shows it over all others, whether it was hidden, minimised or covered, and gives it the keyboard. */
  bringForward(): void;
  /** Asked each time the user closes the window; false keeps it open, whatever the page wants. */
  onClose(mayClose: () => boolean): void;
  /** Whether the page would have a browser ask before it is left, since something would be lost. True if it hangs. */
  hasWorkInHand(): Promise<boolean>;
  /** Resolves once the server has answered all that the page has sent it to keep, or takes too long. */
  finishSending(): Promise<void>;
  readonly layout: WindowLayout;
  /** "document": its page has begun anew, or another one has come. "layout": any value there has changed. */
  on(event: "closed" | "document" | "layout", callback: () => void): Off;
}

/** The room for tabs, in the units in which they are placed. */
export interface WindowLayout extends Size {
  /** How many units make a pixel of the window's page, which can be zoomed. */
  zoom: number;
  /** Neither hidden nor minimised. */
  isShown: boolean;
}

/** What a window shows, one after the other, for as long as the window lives. Compared with ===. */
export interface PageHandle {
  readonly mainFrame: FrameHandle | null;
  /** Reaches the listeners of `desktopToolkit.subscribe`; goes nowhere when there is no page. */
  send(channel: string, data: unknown): void;
}

/** One frame with one document: another document there has another handle. Compared with ===. */
export interface FrameHandle {
  /** The web's security origin: "null" for a document that is locked in a sandbox, wherever it comes from. */
  readonly origin: string;
  readonly isMain: boolean;
}

// ---------- pages of other sites ----------

/**
 * Their logins outlive the program, and they share nothing with the window's own page. They open no further windows.
 */
export interface TabBrowser {
  /** Hidden and empty at first. */
  openTab(owner: MainWindow, options: TabOptions): TabView;
  /** Calls back when a tab's download begins. What nobody saves elsewhere lands in the user's own download folder. */
  onDownload(callback: (download: Download) => void): Off;
}

export interface TabOptions {
  /** Asked before a page, or a frame in it, goes to an address or is redirected there. */
  mayOpen(url: string): boolean;
  /** Keys that no page gets: `onKeys` is told of them. */
  keys: readonly KeyCombo[];
  onKeys(combo: KeyCombo): void;
  onNavigation(navigation: TabNavigation): void;
  /** The title has changed, or where one can go from here. */
  onChange(): void;
  /** Answers to what the shown document itself has asked for. */
  onResponse(response: TabResponse): void;
}

/** Other modifiers don't matter. */
export interface KeyCombo {
  /** A small letter, or such as "F5" and "ArrowLeft". */
  key: string;
  with?: "Control" | "Alt";
}

export interface TabView {
  readonly title: string;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  /** A tab that has crashed comes back with it. */
  load(url: string): void;
  stop(): void;
  back(): void;
  forward(): void;
  /** What an expression is worth in the shown document, as plain data. Fails without a document; a busy one answers late. */
  read(expression: string): Promise<unknown>;
  /** Calls back when a request to a web server is over, also one of a frame. */
  onRequestEnd(callback: (request: TabRequest) => void): Off;
  /** Lays it over the window, from the window's corner; null hides it. */
  place(box: Rect | null): void;
  /** Without asking the page. */
  close(): void;
}

/**
 * What becomes of a tab's page. Each "started" is followed by one of the others: "kept" says that the old document stays,
 * since the load was stopped or refused, or brought a download.
 */
export interface TabNavigation {
  type: "started" | "committed" | "moved-within" | "kept" | "failed" | "crashed";
  /** Where the page goes, or couldn't go; after all others than "started" and "failed" what it shows, if anything. */
  url: string;
}

export interface TabResponse {
  method: string;
  url: string;
  status: number;
  headers: HeaderMap;
}

/** A request that is over. It keeps its id when it is redirected; a download counts as its answer. */
export interface TabRequest {
  /** No other one of the tab has it. */
  id: number;
  method: string;
  /** Where the last redirect has led. */
  url: string;
  /** Null when nothing has answered. */
  status: number | null;
  /** Such as "net::ERR_FAILED"; null when the answer has come whole. */
  error: string | null;
}

export interface Download {
  readonly url: string;
  /** As the site wants it: it can be anything. */
  readonly suggestedName: string;
  /** Null when it has gone meanwhile. */
  readonly tab: TabView | null;
  /** To be called at once. The file appears there whole; one that lies there already is replaced. */
  saveTo(path: string): void;
  cancel(): void;
  /** The total is 0 when the site doesn't tell it. */
  onProgress(callback: (receivedBytes: number, totalBytes: number) => void): void;
  onEnd(callback: (end: "completed" | "cancelled" | "interrupted") => void): void;
}

// ---------- messages from the page ----------

export interface Sender {
  readonly page: PageHandle;
  /** Null when it can't be told, or has gone. */
  readonly frame: FrameHandle | null;
}

export type MessageHandler = (from: Sender, ...args: unknown[]) => unknown;

/** The channels that `desktopToolkit` reaches in the page. A channel has one handler. */
export interface PageBridge {
  /** The page gets what the handler answers or, when it fails, an error with its message. */
  handle(channel: string, handler: MessageHandler): void;
  /** The page waits for nothing. */
  onMessage(channel: string, handler: MessageHandler): void;
  /** The page stands still until the answer, or its promise, is there; a failure is answered with null. */
  handleSync(channel: string, handler: MessageHandler): void;
}

// ---------- requests of the window ----------

export type HeaderMap = Record<string, string[]>;

export interface RequestInfo {
  readonly url: string;
  readonly page: PageHandle | null;
  /** Null for requests of workers, and where the frame can't be told. */
  readonly frame: FrameHandle | null;
}

/** Null answers change nothing, and so does a rule that fails. */
export interface WebSession {
  /** Headers to set on a request, whatever it carried under these names. */
  onRequest(rule: (request: RequestInfo) => Record<string, string> | null): void;
  /** All headers that the page is to see in place of those that came. */
  onResponse(rule: (response: RequestInfo & { readonly headers: HeaderMap }) => HeaderMap | null): void;
  /** Pages get all others refused without a question. Counts for windows that are created later. */
  allowPermissions(names: readonly Permission[]): void;
}

export type Permission = "clipboard-sanitized-write" | "fullscreen";

export interface BrowserExtensions {
  list(): Omit<BrowserExtension, "path">[];
  /** Loads the extension in a folder, and lets it read local files. Answers its id. */
  load(folder: string): Promise<string>;
  remove(id: string): Promise<void>;
}

// ---------- what the system offers ----------

/** All of them answer later: the server in this process runs on. */
export interface Dialogs {
  /** The index of the pressed button. */
  message(owner: MainWindow | null, box: MessageBox): Promise<number>;
  error(title: string, content: string): Promise<void>;
  /** Absolute paths; none when cancelled. */
  open(owner: MainWindow | null, picker: Picker): Promise<string[]>;
}

export interface Picker {
  title: string;
  pick: "folder" | "folders" | "file";
  /** The only files that are shown. */
  filter?: { name: string; extensions: readonly string[] };
}

export interface MessageBox {
  type: "info" | "warning" | "error";
  title: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  /** The button for the Enter key. */
  defaultId: number;
  /** What closing the box answers. */
  cancelId: number;
  /** Closes the box. */
  signal?: AbortSignal;
}

/** All fail with a message for the user when nothing could be shown. */
interface SystemShell {
  /** Opens an address in the user's own browser. */
  openAddress(url: string): Promise<void>;
  /** Opens a file or folder with the user's own program for it. */
  openPath(path: string): Promise<void>;
  /** Shows the file in the file manager. */
  reveal(path: string): Promise<void>;
}

export type MenuItem = { label: string; click(): void } | "separator";

export interface TrayOptions {
  title: string;
  /** The path of a PNG. */
  icon: string;
  menu: readonly TrayMenuItem[];
  /** The icon itself was pressed, once or twice, as the desktop has it. */
  onActivate(): void;
}

export type TrayMenuItem = MenuItem | { label: string; submenu: readonly TrayMenuItem[] };

export interface Tray {
  /** Nothing happens where the system shows none. */
  balloon(title: string, content: string): void;
}

// ---------- newer versions of the program ----------

/** Finds newer versions at an address and replaces the program. What comes of that is told by the events. */
export interface UpdateClient {
  /** Fails when the address can't be used. Nothing is downloaded or installed unasked, and never an older version. */
  configure(options: { feedUrl: string; channel: string; allowPrerelease: boolean }): void;
  /** Resolves once an event has told the outcome. */
  check(): Promise<void>;
  download(): Promise<void>;
  /** Shows how it installs, and starts the program again. */
  quitAndInstall(): void;
  /** Above 0 when the first version is newer; fails when one isn't a version. */
  compare(one: string, other: string): number;
  on(event: "checking" | "not-available", callback: () => void): Off;
  on(event: "available" | "downloaded", callback: (update: { version: string }) => void): Off;
  on(event: "progress", callback: (progress: DownloadProgress) => void): Off;
  on(event: "error", callback: (error: Error) => void): Off;
}

export interface DownloadProgress {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}
