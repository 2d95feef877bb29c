import { connect } from 'node:net'
import { join } from 'node:path'
import { withTimeout } from '../timeout.ts'

const ANSWER_TIMEOUT_MS = 2000

/** Objects of the protocol: the first exists, the others are made here, numbered without a gap. */
const [DISPLAY, REGISTRY, LISTED, FIRST_SCREEN] = [1, 2, 3, 4]
const [SYNC, GET_REGISTRY, BIND] = [0, 1, 0]
const [GLOBAL, DONE, MODE, SCALE] = [0, 0, 1, 3]
const IS_CURRENT_MODE = 1
/** The first that tells the scale. */
const SCREEN_VERSION = 2

export interface Compositor {
  /** Whether it enlarges what programs draw, on any screen. */
  isScaled: boolean
  /** The physical ones of all screens together. */
  pixels: number
  /** Whether programs such as wl-clipboard reach the clipboard without a window of their own. */
  hasDataControl: boolean
}

/** Asks the compositor of the Wayland session, in its own protocol. */
export async function askCompositor(): Promise<Compositor> {
  const { XDG_RUNTIME_DIR = '', WAYLAND_DISPLAY = '' } = process.env
  const socket = connect(WAYLAND_DISPLAY.startsWith('/') ? WAYLAND_DISPLAY : join(XDG_RUNTIME_DIR, WAYLAND_DISPLAY))
  const ask = (object: number, request: number, ...parts: Buffer[]) => {
    const size = 8 + Buffer.concat(parts).length
    socket.write(Buffer.concat([words(object, size * 2 ** 16 + request), ...parts]))
  }
  const answered = new Promise<Compositor>((resolve, reject) => {
    let [received, next] = [Buffer.alloc(0), FIRST_SCREEN]
    const compositor = { isScaled: false, pixels: 0, hasDataControl: false }
    const take = (object: number, event: number, body: Buffer) => {
      if (object === REGISTRY && event === GLOBAL) {
        // The number, name and version of something that the compositor offers.
        const name = body.subarray(4, -4)
        const [offer] = name.toString('latin1', 4).split('\0')
        if (offer === 'wl_output') ask(REGISTRY, BIND, body.subarray(0, 4), name, words(SCREEN_VERSION, next++))
        else if (offer?.endsWith('_data_control_manager_v1')) compositor.hasDataControl = true
      } else if (object === LISTED && event === DONE) ask(DISPLAY, SYNC, words(next))
      else if (object === next && event === DONE) resolve(compositor)
      else if (object >= FIRST_SCREEN && event === SCALE) compositor.isScaled ||= body.readUInt32LE() > 1
      else if (object >= FIRST_SCREEN && event === MODE && body.readUInt32LE() & IS_CURRENT_MODE)
        compositor.pixels += body.readUInt32LE(4) * body.readUInt32LE(8)
    }
    socket.on('data', (data: Buffer) => {
      received = Buffer.concat([received, data])
      while (received.length >= 8 && received.length >= received.readUInt16LE(6)) {
        const size = received.readUInt16LE(6)
        take(received.readUInt32LE(), received.readUInt16LE(4), received.subarray(8, size))
        received = received.subarray(size)
      }
    })
    socket.on('error', reject).on('close', () => reject(new Error('The compositor has closed the connection')))
  })
  ask(DISPLAY, GET_REGISTRY, words(REGISTRY))
  ask(DISPLAY, SYNC, words(LISTED))
  return withTimeout(ANSWER_TIMEOUT_MS, 'The compositor', answered).finally(() => socket.destroy())
}

function words(...values: number[]): Buffer {
  return Buffer.from(Uint32Array.from(values).buffer)
}
