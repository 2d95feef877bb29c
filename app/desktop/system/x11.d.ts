/** As much of the package as is used here. */
declare module 'x11' {
  // Returning true marks the error as handled, so the library does not emit it again as an "error"
  // event.
  type Reply<Value> = (error: Error | null | undefined, value: Value) => boolean

  // Which fields are set depends on `name`: a "PropertyNotify" carries `atom` and `state`, a
  // "SelectionRequest" `requestor`, `target` and `property`.
  interface XEvent {
    name: string
    wid: number
    atom: number
    state: number
    time: number
    requestor: number
    selection: number
    target: number
    /**
     * In a "SelectionNotify", 0 means that the owner did not deliver the format.
     */
    property: number
  }
  interface XProperty {
    type: number
    data: Buffer
  }
  interface XPointer {
    rootX: number
    rootY: number
    keyMask: number
  }
  interface Xinerama {
    QueryScreens(reply: Reply<{ x: number; y: number; width: number; height: number }[]>): void
  }
  interface XClient {
    atoms: Record<string, number>
    on(event: 'event', listener: (event: XEvent) => void): void
    on(event: 'error', listener: (error: Error) => void): void
    require(extension: 'xinerama', reply: Reply<Xinerama>): void
    terminate(): void
    AllocID(): number
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void
    ChangeWindowAttributes(id: number, values: { eventMask: number }): void
    QueryTree(id: number, reply: Reply<{ children: number[] }>): void
    /**
     * `mode` 0 replaces and 2 appends; `bits` is the size of one item. XClipboard sends 450,000
     * bytes as a replacing piece of 200,000, then appends 200,000 and 50,000.
     */
    ChangeProperty(mode: number, id: number, name: number, type: number, bits: number, data: Buffer | number[]): void
    GetProperty(
      remove: number,
      id: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      reply: Reply<XProperty>,
    ): void
    SetSelectionOwner(owner: number, selection: number): void
    GetSelectionOwner(selection: number, reply: Reply<number>): void
    /**
     * The answer comes as a "SelectionNotify" event, not through a callback, so the listener must
     * be registered before this call.
     */
    ConvertSelection(requestor: number, selection: number, target: number, property: number, time: number): void
    QueryPointer(id: number, reply: Reply<XPointer>): void
    SendClientMessage(destination: number, about: number, type: number, bits: number, data: number[]): void
    SendEvent(destination: number, propagate: number, mask: number, event: Partial<XEvent>): void
  }
  interface XDisplay {
    client: XClient
    screen: [{ root: number }]
  }
  // Returns the client before the connection is open; `reply` reports when it can be used.
  function createClient(
    options: { display: string; shm: false },
    reply: (error: Error | undefined, display: XDisplay) => void,
  ): XClient
}
