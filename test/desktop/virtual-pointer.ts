import { once } from 'node:events'
import { connect, type Socket } from 'node:net'

const MANAGER = 'zwlr_virtual_pointer_manager_v1'
const LEFT_BUTTON = 0x1_10

/** A mouse of a wlroots compositor, which has a pointer only as long as there is one. Positions are shares of the screen. */
export class VirtualPointer {
  readonly #socket: Socket

  static async plugIn(socketPath: string): Promise<VirtualPointer> {
    const socket = connect(socketPath)
    send(socket, 1, 1, 2)
    let globals = Buffer.alloc(0)
    while (!globals.includes(`${MANAGER}\0`)) globals = Buffer.concat([globals, (await once(socket, 'data'))[0]])
    // Before the name of an interface stand its length and its number.
    const text = globals.indexOf(MANAGER)
    const padded = globals.subarray(text - 4, text + Math.ceil((MANAGER.length + 1) / 4) * 4)
    send(socket, 2, 0, globals.readUInt32LE(text - 8), padded, 1, 3)
    send(socket, 3, 0, 0, 4)
    return new VirtualPointer(socket)
  }

  private constructor(socket: Socket) {
    this.#socket = socket
  }

  moveTo(x: number, y: number): void {
    send(this.#socket, 4, 1, 0, x * 1000, y * 1000, 1000, 1000)
    send(this.#socket, 4, 4)
  }

  press(isDown: boolean): void {
    send(this.#socket, 4, 2, 0, LEFT_BUTTON, Number(isDown))
    send(this.#socket, 4, 4)
  }

  unplug(): void {
    this.#socket.destroy()
  }
}

function send(socket: Socket, object: number, request: number, ...parts: (number | Buffer)[]): void {
  const body = Buffer.concat(parts.map((part) => (typeof part === 'number' ? words(Math.round(part)) : part)))
  socket.write(Buffer.concat([words(object, (8 + body.length) * 2 ** 16 + request), body]))
}

const words = (...values: number[]): Buffer => Buffer.from(Uint32Array.from(values).buffer)
