/*
 * Plays the desktop for tests: calls that would show, open or send something push what they were
 * given into one record, and questions go to functions the test can replace. Handlers registered
 * on the bridge land in one map, from which call runs them as the page would. App and window share
 * one emitter, one page and one current frame, so a quit, a close or another origin is seen by
 * whoever listens or holds the page.
 */
import { EventEmitter } from "node:events";
import { tmpdir } from "node:os";
import { basename } from "node:path";
import type { BrowserExtension } from "../../../common/desktop-records.ts";
import type {
  DesktopPlatform,
  Dialogs,
  FrameHandle,
  MainWindow,
  MenuItem,
  MessageBox,
  MessageHandler,
  PageHandle,
  Picker,
  TrayOptions,
  WindowOptions,
} from "../platform.ts";

/** What a desktop was asked to do, from the oldest to the newest. */
interface DesktopRecord {
  messages: MessageBox[];
  errors: { title: string; content: string }[];
  pickers: Picker[];
  menus: (readonly MenuItem[])[];
  /** The icons in the tray. */
  trays: TrayOptions[];
  balloons: string[];
  /** Paths. */
  drags: string[];
  /** Paths and addresses. */
  opened: string[];
  revealed: string[];
  /** What the page was told. */
  sent: { channel: string; data: unknown }[];
  quits: number;
}

/** How the user answers; a test puts its own functions here. At first everything is cancelled. */
interface RecordedAnswers {
  message: (box: MessageBox) => number | Promise<number>;
  open: (picker: Picker) => string[];
  /** What the page answers. */
  hasWorkInHand: () => boolean;
  finishSending: () => Promise<void>;
}

/** A desktop without a screen: it answers as the test wants and remembers what was asked of it. */
export function createRecordedPlatform() {
  const events = new EventEmitter();
  const handlers = new Map<string, MessageHandler>();
  const extensions = new Map<string, Omit<BrowserExtension, "path">>();
  const answers: RecordedAnswers = {
    // A box counts as dismissed until a test says otherwise: with the buttons Download and Later
    // and cancelId 1, the answer is 1.
    message: (box) => box.cancelId,
    open: () => [],
    hasWorkInHand: () => false,
    finishSending: async () => {},
  };
  const record: DesktopRecord = {
    messages: [],
    errors: [],
    pickers: [],
    menus: [],
    trays: [],
    balloons: [],
    drags: [],
    opened: [],
    revealed: [],
    sent: [],
    quits: 0,
  };
  let mainFrame: FrameHandle | null = null;
  const page: PageHandle = {
    // Read through a getter, so code that took the page earlier still sees the frame that show
    // puts in later. It is null until a window is created or show is called.
    get mainFrame() {
      return mainFrame;
    },
    send: (channel, data) => void record.sent.push({ channel, data }),
  };
  let mayClose = () => true;
  let destroyed = false;

  const dialogs: Dialogs = {
    message: async (_owner, box) => {
      record.messages.push(box);
      // The box is recorded before the answer is fetched, so a test can look at it while the
      // answer is still pending. Looking up answers.message here lets a test swap it between two
      // boxes.
      return answers.message(box);
    },
    error: async (title, content) => void record.errors.push({ title, content }),
    open: async (_owner, picker) => {
      record.pickers.push(picker);
      return answers.open(picker);
    },
  };
  // Requests, messages and synchronous calls share one map, so a second handler for a channel
  // replaces the first, whichever way it was registered.
  const addHandler = (channel: string, handler: MessageHandler) => void handlers.set(channel, handler);
  const platform: DesktopPlatform = {
    app: {
      version: "1.0.0",
      packaged: false,
      locale: "en-US",
      folders: { userData: tmpdir(), temp: tmpdir() },
      ready: async () => {},
      lock: async () => true,
      quit: (lastWords) => {
        record.quits++;
        // Listeners of before-quit run to their first await before lastWords is called, and nobody
        // waits for lastWords. The process itself goes on.
        events.emit("before-quit");
        void lastWords?.();
      },
      on: (event: string, callback: (data: unknown) => void) => listen(event, callback),
    },
    session: { onRequest: () => {}, onResponse: () => {}, allowPermissions: () => {} },
    bridge: { handle: addHandler, onMessage: addHandler, handleSync: addHandler },
    dialogs,
    createTray: (options) => {
      record.trays.push(options);
      return () => ({ balloon: (_title, content) => void record.balloons.push(content) });
    },
    updates: null,
    shell: {
      openAddress: async (url) => void record.opened.push(url),
      openPath: async (path) => void record.opened.push(path),
      reveal: async (path) => void record.revealed.push(path),
    },
    startDrag: (_owner, file) => void record.drags.push(file),
    extensions: {
      list: () => [...extensions.values()],
      load: async (folder) => {
        // The last part of the path serves as id, so /a/reader gives reader, and loading /b/reader
        // afterwards replaces that entry.
        const id = basename(folder);
        extensions.set(id, { id, name: id, version: "1.0", description: "" });
        return id;
      },
      remove: async (id) => void extensions.delete(id),
    },
    openEncryption: async () => null,
    createWindow: async (options) => createWindow(options),
    openTabBrowser: async () => null,
    popupMenu: async (_owner, items) => void record.menus.push(items),
  };
  return { platform, record, answers, page, show, call, closeWindow };

  /** Lets the page be one of another origin, in a new document. */
  function show(origin: string): void {
    mainFrame = { origin, isMain: true };
  }

  /** Sends what the window's page would send, and answers what it would get. */
  async function call(channel: string, ...args: unknown[]): Promise<unknown> {
    // The frame is taken at the moment of the call, after any show. A channel without a handler,
    // like a handler that throws, ends in a rejected promise because the function is async.
    return handlers.get(channel)!({ page, frame: mainFrame }, ...args);
  }

  /** Presses the window's button. */
  function closeWindow(): void {
    if (!mayClose()) return;
    // Set before the event goes out, so a listener of closed already finds the window destroyed.
    destroyed = true;
    events.emit("closed");
  }

  function createWindow({ origin }: WindowOptions): MainWindow {
    show(origin);
    return {
      page,
      get destroyed() {
        return destroyed;
      },
      load: async () => {},
      hide: () => {},
      bringForward: () => {},
      onClose: (decide) => {
        mayClose = decide;
      },
      hasWorkInHand: async () => answers.hasWorkInHand(),
      finishSending: () => answers.finishSending(),
      layout: { width: 1440, height: 900, zoom: 1, isShown: true },
      on: listen,
    };
  }

  function listen(event: string, callback: (data: unknown) => void) {
    events.on(event, callback);
    return () => events.off(event, callback);
  }
}
