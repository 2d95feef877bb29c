import type { Take } from './port.ts'

/**
 * Runs in a worker beside the page. Bytes come here as text and go on to the page as buffers, so that the page's own
 * thread stays free to draw.
 */
export function startReceiver(): void {
  const decoder = new TextDecoder()
  const pieces: string[] = []
  /**
   * One piece, which the sender keeps below this size. Memory that is new to a process costs more than what is written
   * to it, so only the buffers that go on to the page are allocated.
   */
  const letters = new Uint16Array(32 * 1024)
  let unread = new Uint8Array()
  let messages: Parameters<Take>[] = []
  let inflating = Promise.resolve()

  function takePiece(holder: () => void): void {
    pieces.push(holder.toString())
  }

  /** The bytes are in a comment of the function, two to a UTF-16 unit. */
  function readPiece(text: string): Uint8Array<ArrayBuffer> {
    const length = text.length - '()=>{/**/}'.length
    for (let i = 0; i < length; i++) letters[i] = text.charCodeAt(i + '()=>{/*'.length)
    return new Uint8Array(letters.buffer, 0, 2 * length)
  }

  /** A message is its text followed by its byte arrays. A deflated one has no byte arrays. */
  function takeMessage(number: number, sizes: number[], isDeflated = false): void {
    const [text, ...bytes] = sizes.map(takeBytes)
    // Pieces hold whole UTF-16 units, so a message of odd length has a padding byte.
    if (sizes.reduce((sum, size) => sum + size, 0) % 2 === 1) takeBytes(1)
    if (isDeflated) inflating = inflating.then(async () => post(number, await inflate(text!)))
    else post(number, decoder.decode(text), bytes)
  }

  function post(...message: Parameters<Take>): void {
    // One post for all messages that arrived together.
    if (messages.length === 0) queueMicrotask(postMessages)
    messages.push(message)
  }

  async function inflate(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array[]> {
    const { readable, writable } = new DecompressionStream('deflate-raw')
    const writer = writable.getWriter()
    const written = writer.write(bytes).then(() => writer.close())
    const parts: Uint8Array[] = []
    for await (const part of readable) parts.push(part)
    await written
    return parts
  }

  function takeBytes(size: number): Uint8Array<ArrayBuffer> {
    const whole = new Uint8Array(size)
    for (let at = 0; at < size;) {
      if (unread.length === 0) unread = readPiece(pieces.shift()!)
      const part = unread.subarray(0, size - at)
      whole.set(part, at)
      at += part.length
      unread = unread.subarray(part.length)
    }
    return whole
  }

  function postMessages(): void {
    const buffers = messages.flatMap(([, text, bytes = []]) => (typeof text === 'string' ? bytes : text))
    postMessage(messages, { transfer: buffers.map((part) => part.buffer) })
    messages = []
  }

  Object.assign(globalThis, {
    desktopPiece: takePiece,
    desktopTake: takeMessage,
  })
  postMessage('ready')
}
