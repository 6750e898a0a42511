import { Message, sessionBus, type Variant } from "@jellybrick/dbus-next";
import type { Tray, TrayOptions } from "../../platform.ts";
import { type Pixmap, toPixmap } from "./pixmap.ts";
import { createTrayMenu, MENU, typed } from "./tray-menu.ts";

interface TrayIcon {
  /** Null while nobody can see it. */
  current(): Tray | null;
  remove(): void;
}

type Answer = [signature: string, body: unknown[]];

const ITEM = "org.kde.StatusNotifierItem";
const WATCHER = "org.kde.StatusNotifierWatcher";
const NOTIFICATIONS = "org.freedesktop.Notifications";
const PROPERTIES = "org.freedesktop.DBus.Properties";
const BUS = "org.freedesktop.DBus";
const MENU_PATH = "/Menu";
const DONE: Answer = ["", []];
const AS_LONG_AS_USUAL = -1;

/** What tells that a panel has come or gone. */
const PANEL_NEWS = [
  `type='signal',sender='${BUS}',member='NameOwnerChanged',arg0='${WATCHER}'`,
  `type='signal',interface='${WATCHER}'`,
];

/**
 * An icon in the tray of a Linux desktop, which panels ask for over the session bus: StatusNotifierItem, with its menu as
 * com.canonical.dbusmenu. It appears as soon as there is a panel that shows such icons, and in the next one, too.
 */
export function showTrayIcon({ title, icon, menu, onActivate }: TrayOptions): TrayIcon {
  const bus = sessionBus();
  const name = `${ITEM}-${process.pid}-1`;
  const { answers: menuAnswers, properties: menuProperties } = createTrayMenu(menu);
  let isSeen = false;
  let itemProperties: Record<string, Variant> = {};
  const tray: Tray = { balloon };

  /** What the desktop may ask. What fails is answered with its error. */
  const answers: Record<string, (...args: never[]) => Answer> = {
    ...menuAnswers,
    [`${PROPERTIES}.GetAll`]: (owner: string) => ["a{sv}", [propertiesOf(owner)]],
    [`${PROPERTIES}.Get`]: (owner: string, property: string) => ["v", [propertiesOf(owner)[property]]],
    [`${ITEM}.Activate`]: () => {
      onActivate();
      return DONE;
    },
    [`${ITEM}.SecondaryActivate`]: () => DONE,
    [`${ITEM}.Scroll`]: () => DONE,
  };
  bus.addMethodHandler((message) => {
    const answer = answers[`${message.interface}.${message.member}`];
    if (!answer) return false;
    bus.send(Message.newMethodReturn(message, ...answer(...(message.body as never[]))));
    return true;
  });
  bus.on("message", ({ interface: from, member }) => {
    if (from === BUS && member === "NameOwnerChanged") void register();
    if (from === WATCHER && member.startsWith("StatusNotifierHost")) void lookForPanel();
  });
  (bus as NodeJS.EventEmitter).on("error", () => {
    isSeen = false; // there is no session bus, or it has gone
  });
  start().catch(() => {}); // as above
  return { current: () => (isSeen ? tray : null), remove: () => bus.disconnect() };

  async function start(): Promise<void> {
    itemProperties = describeItem(title, await toPixmap(icon));
    await bus.requestName(name, 0);
    for (const rule of PANEL_NEWS) await call(BUS, "/org/freedesktop/DBus", "AddMatch", "s", [rule]);
    await register();
  }

  /** A panel that was started anew knows nothing of the icon. */
  async function register(): Promise<void> {
    try {
      await call(WATCHER, "/StatusNotifierWatcher", "RegisterStatusNotifierItem", "s", [name]);
      await lookForPanel();
    } catch {
      isSeen = false; // nobody collects such icons here
    }
  }

  /** Who collects the icons needn't show them. */
  async function lookForPanel(): Promise<void> {
    const question = [WATCHER, "IsStatusNotifierHostRegistered"];
    const answer = await call(WATCHER, "/StatusNotifierWatcher", "Get", "ss", question, PROPERTIES).catch(() => null);
    isSeen = (answer?.body[0] as Variant | undefined)?.value === true;
  }

  function balloon(head: string, text: string): void {
    const notice = [title, 0, "", head, text, [], {}, AS_LONG_AS_USUAL];
    const path = "/org/freedesktop/Notifications";
    call(NOTIFICATIONS, path, "Notify", "susssasa{sv}i", notice).catch(() => {}); // not every desktop shows notices
  }

  function propertiesOf(owner: string): Record<string, Variant> {
    return owner === ITEM ? itemProperties : owner === MENU ? menuProperties : {};
  }

  function call(to: string, path: string, member: string, signature: string, body: unknown[], from = to) {
    return bus.call(new Message({ destination: to, path, interface: from, member, signature, body }));
  }
}

function describeItem(title: string, icon: Pixmap): Record<string, Variant> {
  return {
    Category: typed("s", "ApplicationStatus"),
    Id: typed("s", title),
    Title: typed("s", title),
    Status: typed("s", "Active"),
    WindowId: typed("i", 0),
    IconName: typed("s", ""),
    IconPixmap: typed("a(iiay)", [icon]),
    ToolTip: typed("(sa(iiay)ss)", ["", [], title, ""]),
    ItemIsMenu: typed("b", false),
    Menu: typed("o", MENU_PATH),
  };
}
