import type { DesktopBridge } from "./desktop-bridge.ts";

type Callback = (message: unknown) => void;
type Subscription = Extract<keyof DesktopBridge, `on${string}`>;

/**
 * For tests: puts a desktop in place of the missing one. It has the members that the test gives and every
 * subscription; `send` plays a message to those who subscribed, `remove` takes the desktop away again.
 */
export function installDesktopBridge(members: Partial<DesktopBridge> = {}) {
  const callbacks = new Map<string, Set<Callback>>();
  const getPathsForFiles = (files: readonly File[]) => files.map(({ name }) => `/${name}`);
  const bridge = new Proxy({ isDesktop: true, getPathsForFiles, ...members } as unknown as DesktopBridge, {
    get: (given, name: string) => Reflect.get(given, name) ?? (/^on[A-Z]/.test(name) ? subscribeTo(name) : undefined),
  });
  window.desktopBridge = bridge;
  return { bridge, send, remove };

  function subscribeTo(name: string) {
    return (callback: Callback) => {
      const known = callbacks.get(name) ?? new Set();
      callbacks.set(name, known.add(callback));
      return () => known.delete(callback);
    };
  }

  function send<Name extends Subscription>(
    name: Name,
    message: Parameters<Parameters<DesktopBridge[Name]>[0]>[0],
  ): void {
    for (const callback of callbacks.get(name) ?? []) callback(message);
  }

  function remove(): void {
    delete window.desktopBridge;
  }
}
