/**
 * The page's end of the channels. `page-script.ts` puts this text into each page before the page's own scripts, together
 * with what is declared here; the other end is `page-channels.ts`.
 */
declare const pageSettings: {
  handledChannels: readonly string[];
  receiverName: string;
  syncPath: string;
};
declare function sendToDesktop(message: string): void;
declare function runWindowScript(desktopToolkit: PageToolkit): void;

runWindowScript(createPageToolkit());

function createPageToolkit(): PageToolkit {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const subscribers = new Map<string, Set<(data: unknown) => void>>();
  let lastId = 0;

  // Hands the function over without leaving it where a script of the page could find it.
  console.debug(pageSettings.receiverName, receive);
  return {
    handles: (channel) => pageSettings.handledChannels.includes(channel),
    request,
    tell: (channel, ...args) => sendToDesktop(JSON.stringify({ channel, args })),
    requestSync,
    subscribe,
    pathsForFiles,
    publish: (name, value) => {
      Object.defineProperty(globalThis, name, { value, enumerable: true });
    },
  };

  function receive(text: string): void {
    const { id, value, error, channel, data } = JSON.parse(text);
    if (channel !== undefined) {
      for (const callback of subscribers.get(channel) ?? []) callSafely(callback, data);
      return;
    }
    const call = waiting.get(id);
    waiting.delete(id);
    if (error === undefined) call?.resolve(value);
    else call?.reject(new Error(error));
  }

  function callSafely(callback: (data: unknown) => void, data: unknown): void {
    try {
      callback(data);
    } catch (error) {
      reportError(error);
    }
  }

  function request(channel: string, ...args: unknown[]): Promise<unknown> {
    const id = ++lastId;
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject });
      sendToDesktop(JSON.stringify({ id, channel, args }));
    });
  }

  function requestSync(channel: string, ...args: unknown[]): unknown {
    const question = new XMLHttpRequest();
    question.open("POST", pageSettings.syncPath, false);
    question.send(JSON.stringify({ channel, args }));
    return JSON.parse(question.responseText);
  }

  function subscribe(channel: string, callback: (data: unknown) => void): () => void {
    const own = (data: unknown) => callback(data); // so that one callback can subscribe twice
    const callbacks = subscribers.get(channel) ?? new Set();
    subscribers.set(channel, callbacks.add(own));
    return () => callbacks.delete(own);
  }

  /** The page stops in here; meanwhile the desktop process looks at the files and fills in the paths. */
  function pathsForFiles(files: readonly File[]): string[] {
    const found = { files, paths: files.map(() => "") };
    // biome-ignore lint/suspicious/noDebugger: no other way to a file's path answers at once
    debugger;
    return found.paths;
  }
}
