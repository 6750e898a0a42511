/*
 * Plays the desktop's side of the tray on the session bus: it takes the watcher's name, notes each
 * program that registers an icon, and reads or clicks that program's menu by calls over the bus.
 * Calls go to the item that registered last, so one must have registered before a label is read or
 * anything is pressed.
 */
import { Message, sessionBus, Variant } from "@jellybrick/dbus-next";

const WATCHER = "org.kde.StatusNotifierWatcher";
const ITEM = "org.kde.StatusNotifierItem";
const MENU = "com.canonical.dbusmenu";

/** A panel with a tray for the user who is logged in, and the hands of that user. */
export async function openPanel() {
  const bus = sessionBus();
  const items: string[] = [];
  // Set before the name is requested, so that no registration arrives unheard.
  bus.addMethodHandler((message) => {
    const answer = (signature = "", body: unknown[] = []) => {
      bus.send(Message.newMethodReturn(message, signature, body));
      return true;
    };
    if (message.member === "Get") return answer("v", [new Variant("b", true)]);
    if (message.member !== "RegisterStatusNotifierItem") return false;
    items.push(String(message.body[0]));
    return answer();
  });
  await bus.requestName(WATCHER, 0);
  return {
    items,
    labels: async () => (await readMenu()).map(({ label }) => label),
    press: async (wanted: string) => {
      const { id } = (await readMenu()).find(({ label }) => label === wanted)!;
      await ask("/Menu", MENU, "Event", "isvu", [id, "clicked", new Variant("s", ""), 0]);
    },
    pressIcon: () => ask("/StatusNotifierItem", ITEM, "Activate", "ii", [0, 0]),
    close: () => bus.disconnect(),
  };

  async function readMenu(): Promise<{ id: number; label: unknown }[]> {
    const answer = await ask("/Menu", MENU, "GetLayout", "iias", [0, -1, []]);
    // The layout is a revision and the root entry, whose third field holds its children; deeper
    // levels are left out.
    const [, [, , entries]] = answer!.body as [number, [number, object, Variant<[number, Record<string, Variant>]>[]]];
    return entries.map(({ value: [id, look] }) => ({ id, label: look.label?.value }));
  }

  function ask(path: string, owner: string, member: string, signature: string, body: unknown[]) {
    return bus.call(new Message({ destination: items.at(-1)!, path, interface: owner, member, signature, body }));
  }
}
