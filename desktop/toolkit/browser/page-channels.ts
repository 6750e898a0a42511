import type { MessageHandler, PageBridge, Sender } from "../platform.ts";

/** The handlers of the channels, whichever page a message comes from. */
export interface PageChannels extends PageBridge {
  names(): string[];
  call(from: Sender, message: ChannelMessage): Promise<unknown>;
}

/** What `page/page-toolkit.ts` sends. */
export interface ChannelMessage {
  /** Only when the page awaits the answer. */
  id?: number;
  channel: string;
  args: unknown[];
}

export function createPageChannels(): PageChannels {
  const handlers = new Map<string, MessageHandler>();
  const add = (channel: string, handler: MessageHandler) => void handlers.set(channel, handler);
  return { handle: add, onMessage: add, handleSync: add, names: () => [...handlers.keys()], call };

  async function call(from: Sender, { channel, args }: ChannelMessage): Promise<unknown> {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`Nobody answers on ${channel}.`);
    return handler(from, ...args);
  }
}
