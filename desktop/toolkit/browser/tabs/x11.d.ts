/** The part of the package `x11` that lays windows over others. Windows and atoms are numbers. */
declare module "x11" {
  export type Answer<Value> = (error: Error | null | undefined, value: Value) => boolean;

  export interface XEvent {
    name: string;
    /** The window that it is about. */
    wid: number;
    /** What extensions call it. */
    window: number;
    parent: number;
    x: number;
    /** Of a key press. */
    keycode: number;
    /** The modifiers with it. */
    buttons: number;
  }

  export interface XDisplay {
    client: XClient;
    screen: { root: number }[];
    min_keycode: number;
    max_keycode: number;
  }

  export interface XClient {
    atoms: Record<string, number>;
    on(event: "event", callback: (event: XEvent) => void): void;
    on(event: "error", callback: (error: Error) => void): void;
    require(extension: "shape", answer: Answer<ShapeExtension>): void;
    terminate(): void;
    AllocID(): number;
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      borderWidth: number,
      depth: number,
      windowClass: number,
      visual: number,
      values: { overrideRedirect?: boolean },
    ): void;
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void;
    ConfigureWindow(window: number, values: { x: number; y: number; width: number; height: number }): void;
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    SendEvent(to: number, propagate: number, eventMask: number, event: Buffer): void;
    GrabKey(
      window: number,
      ownerEvents: number,
      modifiers: number,
      keycode: number,
      pointerMode: number,
      keyboardMode: number,
    ): void;
    /** The symbols of each key. */
    GetKeyboardMapping(firstKeycode: number, count: number, answer: Answer<number[][]>): void;
    QueryTree(window: number, answer: Answer<{ children: number[] }>): void;
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      answer: Answer<{ destX: number; destY: number }>,
    ): void;
    ChangeProperty(mode: number, window: number, property: number, type: number, unitBits: number, value: Buffer): void;
    GetProperty(
      remove: number,
      window: number,
      property: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<{ data: Buffer }>,
    ): void;
  }

  export interface ShapeExtension {
    SelectInput(window: number, isOn: number): void;
    Rectangles(
      operation: number,
      kind: number,
      window: number,
      x: number,
      y: number,
      rectangles: readonly (readonly [x: number, y: number, width: number, height: number])[],
    ): void;
    Mask(operation: number, kind: number, window: number, x: number, y: number, bitmap: number): void;
  }

  const x11: {
    eventMask: Record<"SubstructureNotify" | "SubstructureRedirect" | "PropertyChange" | "FocusChange", number>;
    createClient(answer: Answer<XDisplay>): XClient;
  };
  export default x11;
}
