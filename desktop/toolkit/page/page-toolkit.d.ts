/** What the script of a window finds in its page; `platform.ts` has the desktop's side of the channels. */
declare const desktopToolkit: PageToolkit;

interface PageToolkit {
  /** Whether the desktop process answers on this channel. */
  handles(channel: string): boolean;
  request(channel: string, ...args: unknown[]): Promise<unknown>;
  tell(channel: string, ...args: unknown[]): void;
  /** Nothing else happens in the page until the answer is there. */
  requestSync(channel: string, ...args: unknown[]): unknown;
  /** Answers how to stop it. */
  subscribe(channel: string, callback: (data: unknown) => void): () => void;
  /** In the files' order; empty for one that isn't on a disk. Asked for all at once, thousands take no time. */
  pathsForFiles(files: readonly File[]): string[];
  /** Makes the object known to the page's scripts as a property of the window. */
  publish(name: string, object: object): void;
}
