// The calls of the `x11` package that the shell makes.
declare module 'x11' {
  import type { EventEmitter } from 'node:events';

  // Answering true to an error marks it as handled; otherwise the client also emits it as `error`.
  export type Done<Value> = (error: Error | null | undefined, value: Value) => boolean;

  export interface WindowAttributes {
    backgroundPixel?: number;
    borderPixel?: number;
    colormap?: number;
    /**
     * Replaces what this client selected on the window before, so a further event has to be joined
     * with the earlier ones.
     */
    eventMask?: number;
    overrideRedirect?: boolean;
    /**
     * Runs from 1 at the top left to 9 at the bottom right, row by row: the skin's column 2 in row
     * 0 gives 3.
     */
    winGravity?: number;
  }
  export interface KeyEvent {
    keycode: number;
    /**
     * The server's clock in milliseconds, not the time of day; its 32 bits start again after about
     * 49 days.
     */
    time: number;
    /** The modifiers and buttons that were down. */
    buttons: number;
  }
  export interface FocusEvent {
    wid: number;
    mode: number;
    detail: number;
  }
  interface SelectionRequest {
    time: number;
    owner: number;
    requestor: number;
    selection: number;
    target: number;
    property: number;
  }
  // A `property` of 0 means that the owner refused the conversion. The theme's listener takes a
  // change of owner under this name too and reads `selection` alone.
  type SelectionNotify = Omit<SelectionRequest, 'owner'>;
  export interface XEvents {
    ClientMessage: { wid: number; message_type: number; data: number[] };
    ConfigureNotify: { wid: number; wid1: number };
    CreateNotify: { wid: number; width: number; height: number; overrideRedirect: boolean };
    /**
     * How many more of these follow for the window. The skin waits for 0 and then copies
     * everything once.
     */
    Expose: { wid: number; count: number };
    FocusIn: FocusEvent;
    FocusOut: FocusEvent;
    KeyPress: KeyEvent;
    KeyRelease: KeyEvent;
    MapNotify: { event: number; wid: number };
    MappingNotify: { request: number };
    /** `state` is 0 for a new value, 1 when the property was deleted. */
    PropertyNotify: { wid: number; atom: number; time: number; state: number };
    SelectionClear: { owner: number; selection: number };
    SelectionNotify: SelectionNotify;
    SelectionRequest: SelectionRequest;
    /** Wherever it falls, and whoever gets it. */
    XIRawButtonPress: { detail: number };
  }

  export interface SentUnmapNotify {
    name: 'UnmapNotify';
    event: number;
    wid: number;
    fromConfigure: boolean;
  }
  export interface Property {
    type: number;
    format: number;
    /**
     * What is left behind the part that was read; above 0, another read with a larger offset is
     * needed.
     */
    bytesAfter: number;
    data: Buffer;
  }
  export interface Rectangle {
    x: number;
    y: number;
    width: number;
    height: number;
  }

  // An empty list of rectangles makes an empty shape, and with an empty input shape the pointer
  // reaches what lies beneath.
  export interface ShapeExtension {
    Rectangles(
      operation: number,
      kind: number,
      wid: number,
      x: number,
      y: number,
      rectangles: number[][],
    ): void;
    Mask(operation: number, kind: number, wid: number, x: number, y: number, bitmap: number): void;
    Combine(
      operation: number,
      kind: number,
      sourceKind: number,
      wid: number,
      x: number,
      y: number,
      source: number,
    ): void;
  }
  export interface XineramaExtension {
    QueryScreens(done: Done<Rectangle[]>): void;
  }
  export interface ResourceExtension {
    QueryClientIds(specs: { client: number; mask: number }[], done: Done<{ value: number[] }[]>): void;
  }
  export interface InputExtension {
    /** Replaces what was selected before. */
    XISelectEvents(window: number, selection: { deviceId: number; mask: readonly 'RawButtonPress'[] }): void;
  }

  export interface FixesExtension {
    SelectSelectionInput(window: number, selection: number, eventMask: number): void;
  }

  // The keys are the names that `require` takes, so the name decides the type of the extension
  // handed back.
  export interface Extensions {
    fixes: FixesExtension;
    shape: ShapeExtension;
    xinerama: XineramaExtension;
    res: ResourceExtension;
    xinput: InputExtension;
  }

  export interface XClient extends EventEmitter<{ event: [{ name: string }]; error: [Error]; end: [] }> {
    readonly atoms: Readonly<Record<string, number>>;
    terminate(): void;
    require<Name extends keyof Extensions>(name: Name, done: Done<Extensions[Name]>): void;
    /**
     * The id is chosen on this side without asking the server, so the request that creates the
     * thing can follow at once.
     */
    AllocID(): number;
    /**
     * Comes after the request that frees the resource, as in the skin's `#forget`; an id given out
     * again too early would clash.
     */
    ReleaseID(id: number): void;
    InternAtom(onlyIfExists: boolean, name: string, done: Done<number>): void;
    GetAtomName(atom: number, done: Done<string>): void;

    /**
     * The window stays unseen until `MapWindow`. Sizes travel as 16 bits and may not be 0; the
     * skin's layer takes 4 * 4000 = 16000 a side.
     */
    CreateWindow(
      wid: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      borderWidth: number,
      depth: number,
      windowClass: number,
      visual: number,
      attributes: WindowAttributes,
    ): void;
    ChangeWindowAttributes(wid: number, attributes: WindowAttributes): void;
    GetWindowAttributes(wid: number, done: Done<{ visual: number; mapState: number }>): void;
    DestroyWindow(wid: number): void;
    MapWindow(wid: number): void;
    UnmapWindow(wid: number): void;
    ReparentWindow(wid: number, parent: number, x: number, y: number): void;
    MoveWindow(wid: number, x: number, y: number): void;
    MoveResizeWindow(wid: number, x: number, y: number, width: number, height: number): void;
    RaiseWindow(wid: number): void;
    GetGeometry(wid: number, done: Done<{ depth: number; width: number; height: number }>): void;
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      done: Done<{ destX: number; destY: number }>,
    ): void;

    ChangeProperty(
      mode: number,
      wid: number,
      name: number,
      type: number,
      format: 8 | 16 | 32,
      data: Buffer | string | number[],
      done?: Done<void>,
    ): void;
    /**
     * Brings a `PropertyNotify` with state 1 if the property was there. The skin deletes only on
     * state 0, so its own deletion does not set it off again.
     */
    DeleteProperty(wid: number, name: number): void;
    /**
     * `offset` and `length` count units of four bytes, whatever the format of the property, while
     * `bytesAfter` counts bytes.
     */
    GetProperty(
      remove: number,
      wid: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      done: Done<Property>,
    ): void;

    SetSelectionOwner(owner: number, selection: number, time?: number): void;
    /**
     * Gives 0 when nobody owns the selection.
     */
    GetSelectionOwner(selection: number, done: Done<number>): void;
    /**
     * The result comes later as a `SelectionNotify` event, hence no callback.
     */
    ConvertSelection(
      requestor: number,
      selection: number,
      target: number,
      property: number,
      time: number,
    ): void;
    SendEvent(
      to: number,
      propagate: number,
      eventMask: number,
      event:
        | ({ name: 'SelectionNotify' } & SelectionNotify)
        | ({ name: 'FocusOut' } & FocusEvent)
        | SentUnmapNotify,
    ): void;
    /**
     * With an `eventMask` of 0 the message goes to the program that created the window `to`, which
     * is how `untilAnswered` puts its question.
     */
    SendClientMessage(
      to: number,
      wid: number,
      type: number,
      format: 32,
      data: number[],
      eventMask?: number,
    ): void;

    /**
     * Fails when another program holds the same combination. Lock keys count as modifiers, so each
     * of their states needs its own grab.
     */
    GrabKey(
      wid: number,
      ownerEvents: number,
      modifiers: number,
      keycode: number,
      pointerMode: number,
      keyboardMode: number,
      done: Done<void>,
    ): void;
    /**
     * Takes the keycode before the modifiers, the other way round than `GrabKey`.
     */
    UngrabKey(wid: number, keycode: number, modifiers: number): void;
    GetKeyboardMapping(first: number, count: number, done: Done<number[][]>): void;
    /**
     * 32 bytes with one bit for each of 256 keycodes, set while the key is down.
     */
    QueryKeymap(done: Done<Buffer>): void;
    QueryPointer(wid: number, done: Done<{ rootX: number; rootY: number; keyMask: number }>): void;
    GetInputFocus(done: Done<{ focus: number }>): void;
    SetInputFocus(wid: number, revertTo: number): void;

    CreateColormap(id: number, wid: number, visual: number, allocate: number): void;
    /**
     * The content is undefined at first, so the skin sends a whole frame before it copies from
     * here.
     */
    CreatePixmap(id: number, drawable: number, depth: number, width: number, height: number): void;
    FreePixmap(id: number): void;
    /**
     * With `graphicsExposures` at 0, a `CopyArea` with this pen brings no exposure events of its
     * own.
     */
    CreateGC(id: number, drawable: number, values: { graphicsExposures: number }): void;
    CopyArea(
      from: number,
      to: number,
      gc: number,
      fromX: number,
      fromY: number,
      toX: number,
      toY: number,
      width: number,
      height: number,
    ): void;
    GetImage(
      format: number,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      done: Done<{ data: Buffer }>,
    ): void;
    /**
     * Size comes before place here, unlike in `GetImage`, and the types would not notice a swap.
     */
    PutImage(
      format: number,
      drawable: number,
      gc: number,
      width: number,
      height: number,
      x: number,
      y: number,
      leftPad: number,
      depth: number,
      data: Buffer,
    ): void;
    /**
     * A width or height of 0 reaches to the window's far edge, so four zeros clear it all.
     */
    ClearArea(wid: number, x: number, y: number, width: number, height: number, exposures: number): void;
  }
  export interface Display {
    readonly client: XClient;
    readonly screen: readonly { root: number }[];
    readonly resource_mask: number;
    readonly min_keycode: number;
    readonly max_keycode: number;
  }

  const x11: {
    createClient(
      options: { display?: string; shm: false },
      done: (error: Error | undefined, display: Display) => void,
    ): XClient;
    /**
     * Bits to be joined with `|` for the `eventMask` of a window or of a sent event.
     */
    readonly eventMask: {
      readonly KeyPress: number;
      readonly KeyRelease: number;
      readonly Exposure: number;
      readonly StructureNotify: number;
      readonly SubstructureNotify: number;
      readonly SubstructureRedirect: number;
      readonly FocusChange: number;
      readonly PropertyChange: number;
    };
  };
  export default x11;
}
