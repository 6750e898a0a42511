import { randomUUID } from "node:crypto";
import type { FrameHandle, PageHandle, Sender } from "../platform.ts";
import { type DevToolsSession, tell } from "./devtools.ts";
import type { ChannelMessage, PageChannels } from "./page-channels.ts";
import { createPageScript } from "./page-script.ts";

/** The page of a window, as its DevTools tell of it. */
export interface BrowserPage extends PageHandle {
  readonly frameId: string;
  /** The frame that a request comes from, by the document that the browser names for it. */
  frameOfDocument(loaderId: string): FrameHandle | null;
}

interface BrowserPageOptions {
  session: DevToolsSession;
  frameId: string;
  /** Pages of this origin get the window's script, others nothing. */
  origin: string;
  windowScript: string;
  channels: PageChannels;
}

interface CallFrame {
  callFrameId: string;
  functionName: string;
}

/** Where a page asks when it can't wait for a message; no request goes out. */
export const SYNC_PATH = "/.desktop-sync";

/** Follows the documents of a page and connects each of them with the channels. To be called before the first one loads. */
export async function createBrowserPage(options: BrowserPageOptions): Promise<BrowserPage> {
  const { session, frameId, channels, ...script } = options;
  const bindingName = randomUUID();
  const receiverName = randomUUID();
  const frames = new Map<number, FrameHandle>();
  let mainFrame: FrameHandle | null = null;
  let mainDocument = "";
  let lockedDocument = "";
  /** The function that takes messages in the page. */
  let receiver: string | undefined;
  const page: BrowserPage = {
    frameId,
    get mainFrame() {
      return mainFrame;
    },
    frameOfDocument: (loaderId) => (loaderId === mainDocument ? mainFrame : null),
    send: (channel, data) => deliver({ channel, data }),
  };

  session.on("Runtime.executionContextsCleared", () => {
    frames.clear();
    receiver = undefined;
  });
  session.on("Network.responseReceived", ({ type, loaderId, response }) => {
    if (type === "Document" && isLocked(response.headers)) lockedDocument = loaderId;
  });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId) return;
    // The browser tells the address's origin here, which a locked document must not act for.
    const hasOrigin = frame.loaderId !== lockedDocument && URL.canParse(frame.securityOrigin);
    mainFrame = { origin: hasOrigin ? frame.securityOrigin : "null", isMain: true };
    mainDocument = frame.loaderId;
  });
  session.on("Runtime.executionContextCreated", ({ context }) => {
    const isMain = context.auxData?.frameId === frameId;
    const frame = isMain ? mainFrame : { origin: context.origin, isMain };
    if (frame && context.auxData?.isDefault) frames.set(context.id, frame);
  });
  session.on("Runtime.consoleAPICalled", ({ args: [name, value] }) => {
    if (name?.value === receiverName) receiver = value?.objectId;
  });
  session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    if (name === bindingName) answer(frames.get(executionContextId) ?? null, JSON.parse(payload));
  });
  session.on("Debugger.paused", ({ callFrames }) => {
    const resume = () => tell(session, "Debugger.resume");
    giveFilePaths(session, callFrames[0]!).then(resume, resume);
  });

  await Promise.all([
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Debugger.enable"),
    session.send("Runtime.addBinding", { name: bindingName }),
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: createPageScript({
        ...script,
        bindingName,
        settings: { handledChannels: channels.names(), receiverName, syncPath: SYNC_PATH },
      }),
    }),
  ]);
  return page;

  async function answer(frame: FrameHandle | null, message: ChannelMessage): Promise<void> {
    const { id } = message;
    const from: Sender = { page, frame };
    const document = mainDocument;
    const reply = await channels.call(from, message).then(
      (value) => ({ id, value }),
      (error: Error) => ({ id, error: error.message }),
    );
    if (id !== undefined && document === mainDocument) deliver(reply);
  }

  function deliver(message: object): void {
    if (!receiver) return;
    tell(session, "Runtime.callFunctionOn", {
      objectId: receiver,
      functionDeclaration: "function (text) { this(text); }",
      arguments: [{ value: JSON.stringify(message) }],
    });
  }
}

/** Whether a document comes with a policy that puts it in a sandbox. */
function isLocked(headers: Record<string, string>): boolean {
  return Object.entries(headers).some(
    ([name, value]) => name.toLowerCase() === "content-security-policy" && /\bsandbox\b/.test(value),
  );
}

/** The page has stopped in the middle of `pathsForFiles`, or at a stop of its own, which means nothing to us. */
async function giveFilePaths(session: DevToolsSession, { callFrameId, functionName }: CallFrame): Promise<void> {
  if (functionName !== "pathsForFiles") return;
  const objectGroup = "files"; // the browser would keep them as long as the page
  const evaluate = (expression: string) =>
    session.send("Debugger.evaluateOnCallFrame", { callFrameId, expression, objectGroup });
  const { result: list } = await evaluate("found.files");
  const { result: members } = await session.send("Runtime.getProperties", {
    objectId: list.objectId!,
    ownProperties: true,
  });
  const files = members.filter(({ name }) => /^\d+$/.test(name));
  const paths = await Promise.all(files.map(({ value }) => findFilePath(session, value?.objectId)));
  await evaluate(`found.paths = ${JSON.stringify(paths)}`);
  tell(session, "Runtime.releaseObjectGroup", { objectGroup });
}

async function findFilePath(session: DevToolsSession, objectId = ""): Promise<string> {
  try {
    return (await session.send("DOM.getFileInfo", { objectId })).path;
  } catch {
    return ""; // it isn't on a disk, or is no file at all
  }
}
