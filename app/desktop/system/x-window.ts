import { setTimeout as delay } from 'node:timers/promises'
import type { XPointer } from 'x11'
import type { Dispose, Size } from '../desktop-shell.ts'
import type { XServer } from './x-server.ts'

const FIND_ATTEMPTS = 250
const FIND_PAUSE_MS = 20
const SUPPORTED = '_NET_SUPPORTED'
const CLIENT_LIST = '_NET_CLIENT_LIST'
const MOTIF_HINTS = '_MOTIF_WM_HINTS'
const NO_DECORATIONS = [2, 0, 0, 0, 0]
const ICON = '_NET_WM_ICON'
const SIZE_HINTS = 'WM_NORMAL_HINTS'
const SIZE_HINTS_LENGTH = 18
const HAS_MIN_SIZE = 16
const MIN_SIZE_AT = 5
const FOLLOW_POINTER = '_NET_WM_MOVERESIZE'
/** What the window manager calls each grip. */
const DIRECTIONS = { nw: 0, n: 1, ne: 2, e: 3, se: 4, s: 5, sw: 6, w: 7, bar: 8 }
const LEFT_BUTTON = 1
const LEFT_BUTTON_HELD = 0x1_00
const FROM_APPLICATION = 1

/** The title bar, or an edge or corner by its compass direction. */
export type Grip = keyof typeof DIRECTIONS

export interface XWindowLook {
  min: Size
  isFrameless: boolean
  /** Width, height and ARGB pixels of each size; empty to keep the browser's icon, which has only 16 × 16 pixels. */
  icon(): Promise<number[]>
}

/** The window of this process and class that is not among the `known`. It may appear on the server a little later. */
export async function findXWindow(
  server: XServer,
  pid: number,
  name: string,
  known: Set<number>,
): Promise<number | undefined> {
  const isWanted = async (id: number) =>
    (await server.numbers(id, '_NET_WM_PID'))[0] === pid &&
    (await server.property(id, 'WM_CLASS')).data.toString().startsWith(`${name}\0`)
  for (let attempt = 0; attempt < FIND_ATTEMPTS; attempt++) {
    const ids = (await topWindows(server)).filter((id) => !known.has(id))
    const wanted = await Promise.all(ids.map((id) => isWanted(id).catch(() => false)))
    const id = ids[wanted.indexOf(true)]
    if (id) return id
    await delay(FIND_PAUSE_MS)
  }
  return undefined
}

/** Whether there is a window manager, and one that keeps no list of its windows. */
export async function hidesItsWindows(server: XServer): Promise<boolean> {
  const supported = await server.numbers(server.root, SUPPORTED)
  return supported.length > 0 && !supported.includes(await server.atom(CLIENT_LIST))
}

export async function letsWindowsFollowPointer(server: XServer): Promise<boolean> {
  return (await server.numbers(server.root, SUPPORTED)).includes(await server.atom(FOLLOW_POINTER))
}

/** The window manager moves or resizes the window with the pointer until the button is released. */
export async function followPointer(server: XServer, id: number, grip: Grip): Promise<void> {
  const { rootX, rootY, keyMask } = await server.ask<XPointer>((reply) =>
    server.client.QueryPointer(server.root, reply),
  )
  // After a quick flick, the window would stick to the pointer.
  if (!(keyMask & LEFT_BUTTON_HELD)) return
  const request = [rootX, rootY, DIRECTIONS[grip], LEFT_BUTTON, FROM_APPLICATION]
  server.client.SendClientMessage(server.root, id, await server.atom(FOLLOW_POINTER), 32, request)
}

/**
 * Sets a window's minimum size and icon and removes its frame, again whenever the browser overwrites them. Calls
 * `changed` when the window was moved, resized or changed its state, which a page is not always told.
 */
export async function manageXWindow(
  server: XServer,
  id: number,
  look: XWindowLook,
  changed: () => void,
): Promise<Dispose> {
  const [scale, state, icon, ...hints] = await Promise.all([
    server.scale(),
    server.atom('_NET_WM_STATE'),
    server.atom(ICON),
    server.atom(MOTIF_HINTS),
    server.atom(SIZE_HINTS),
  ])
  const min = [look.min.width, look.min.height].map((length) => Math.ceil(length * scale))

  async function correct(name: string, type: string, wanted: (numbers: number[]) => number[]): Promise<void> {
    const numbers = await server.numbers(id, name)
    if (wanted(numbers).join() !== numbers.join()) await server.setNumbers(id, name, type, wanted(numbers))
  }

  async function apply(): Promise<void> {
    if (look.isFrameless) await correct(MOTIF_HINTS, MOTIF_HINTS, () => NO_DECORATIONS)
    await correct(SIZE_HINTS, 'WM_SIZE_HINTS', (numbers) =>
      Array.from({ length: SIZE_HINTS_LENGTH }, (_, i) => numbers[i] ?? 0)
        .with(0, (numbers[0] ?? 0) | HAS_MIN_SIZE)
        .toSpliced(MIN_SIZE_AT, 2, ...min),
    )
  }

  let sharpened = ''
  async function sharpenIcon(): Promise<void> {
    // Our own change is reported as well, and drawing holds up the page, which may still be starting.
    if ((await server.numbers(id, ICON)).join() === sharpened) return
    const drawn = await look.icon()
    if (drawn.length === 0) return
    sharpened = drawn.join()
    await server.setNumbers(id, ICON, 'CARDINAL', drawn)
  }

  server.watch(id)
  await apply()
  return server.onEvent(({ name, wid, atom }) => {
    if (wid !== id) return
    if (name === 'ConfigureNotify' || atom === state) changed()
    // Fails only for a window that has closed.
    else if (hints.includes(atom)) apply().catch(() => {})
    // If the icon cannot be drawn, the small one stays.
    else if (atom === icon) sharpenIcon().catch(() => {})
  })
}

/** A window manager moves windows out of the root window. Most list them; Weston's only puts each into a frame. */
async function topWindows(server: XServer): Promise<number[]> {
  const listed = await server.numbers(server.root, CLIENT_LIST)
  if (listed.length > 0) return listed
  const frames = await childrenOf(server, server.root)
  // One of them may have closed meanwhile.
  const framed = await Promise.all(frames.map((frame) => childrenOf(server, frame).catch(() => [])))
  return [...frames, ...framed.flat()]
}

async function childrenOf(server: XServer, window: number): Promise<number[]> {
  return (await server.ask<{ children: number[] }>((reply) => server.client.QueryTree(window, reply))).children
}
