import type { Reply, XClient, XEvent, Xinerama, XProperty } from 'x11'
import type { Display, Dispose, Rect } from '../desktop-shell.ts'
import { Listeners } from '../listeners.ts'
import { withTimeout } from '../timeout.ts'

const REPLY_TIMEOUT_MS = 15_000
const PROPERTY_CHANGES = 0x40_00_00
const STRUCTURE_CHANGES = 0x2_00_00
/** In units of four bytes: 64 MiB. */
const MAX_PROPERTY_WORDS = 2 ** 24
const USUAL_DPI = 96

/** A connection to the X server, for what the browser's control protocol cannot do. */
export class XServer {
  readonly client: XClient
  readonly root: number
  readonly #listeners = new Listeners<{ event(event: XEvent): void }>()

  static async connect(display: string): Promise<XServer> {
    const { createClient } = await import('x11')
    const connecting = new Promise<XServer>((resolve, reject) => {
      const client = createClient({ display, shm: false }, (error, opened) =>
        error ? reject(error) : resolve(new XServer(client, opened.screen[0].root)),
      )
      // Only connection errors matter. Later ones come from requests without a reply, on windows that have just closed.
      client.on('error', reject)
    })
    return withTimeout(REPLY_TIMEOUT_MS, 'The display', connecting)
  }

  private constructor(client: XClient, root: number) {
    this.client = client
    this.root = root
    // The library shares one table of atoms among all connections, even to different servers.
    client.atoms = {}
    client.on('event', (event) => this.#listeners.emit('event', event))
  }

  onEvent(listener: (event: XEvent) => void): Dispose {
    return this.#listeners.on('event', listener)
  }

  /** From now on "PropertyNotify" and "ConfigureNotify" come for this window. */
  watch(window: number): void {
    this.client.ChangeWindowAttributes(window, { eventMask: PROPERTY_CHANGES | STRUCTURE_CHANGES })
  }

  ask<Value>(request: (reply: Reply<Value>) => void): Promise<Value> {
    const asking = new Promise<Value>((resolve, reject) =>
      request((error, value) => {
        if (error) reject(error)
        else resolve(value)
        return true
      }),
    )
    return withTimeout(REPLY_TIMEOUT_MS, 'The display', asking)
  }

  atom(name: string): Promise<number> {
    return this.ask((reply) => this.client.InternAtom(false, name, reply))
  }

  /** Has no data when the window lacks the property. */
  async property(window: number, name: string, then: 'keep' | 'delete' = 'keep'): Promise<XProperty> {
    const atom = await this.atom(name)
    const remove = Number(then === 'delete')
    return this.ask((reply) => this.client.GetProperty(remove, window, atom, 0, 0, MAX_PROPERTY_WORDS, reply))
  }

  async numbers(window: number, name: string): Promise<number[]> {
    const { data } = await this.property(window, name)
    return Array.from({ length: data.length >> 2 }, (_, i) => data.readInt32LE(4 * i))
  }

  async setNumbers(window: number, name: string, type: string, numbers: number[]): Promise<void> {
    this.client.ChangeProperty(0, window, await this.atom(name), await this.atom(type), 32, numbers)
  }

  /** The number of screen pixels per CSS pixel in the browser, which multiplies both settings. */
  async scale(): Promise<number> {
    const { data } = await this.property(this.root, 'RESOURCE_MANAGER')
    const dpi = Number(/^Xft\.dpi:\s*([\d.]+)/m.exec(data.toString())?.[1] ?? USUAL_DPI)
    return (dpi / USUAL_DPI) * Math.max(1, Number.parseInt(process.env['GDK_SCALE'] ?? '1') || 1)
  }

  /** In pixels, the primary one first. */
  async screens(): Promise<Rect[]> {
    const xinerama = await this.ask<Xinerama>((reply) => this.client.require('xinerama', reply))
    return this.ask((reply) => xinerama.QueryScreens(reply))
  }

  /** The window manager gives one work area that spans all screens. */
  async displays(): Promise<Display[]> {
    const [screens, [x = 0, y = 0, width = Infinity, height = Infinity], scale] = await Promise.all([
      this.screens(),
      this.numbers(this.root, '_NET_WORKAREA'),
      this.scale(),
    ])
    return screens.map((screen, i) => ({
      workArea: shrink(overlap(screen, { x, y, width, height }) ?? screen, scale),
      primary: i === 0,
    }))
  }

  dispose(): void {
    this.client.terminate()
  }
}

function overlap(a: Rect, b: Rect): Rect | null {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)]
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : null
}

function shrink({ x, y, width, height }: Rect, scale: number): Rect {
  const part = (pixels: number) => Math.floor(pixels / scale)
  return { x: part(x), y: part(y), width: part(width), height: part(height) }
}
