import type { Take } from './port.ts'

/**
 * Runs in a worker beside the page. Bytes come here as text and go on to the page as buffers, so that the page's own
 * thread stays free to draw.
 */
export function startReceiver(): void {
  const decoder = new TextDecoder()
  const pieces: Uint8Array[] = []
  let messages: Parameters<Take>[] = []

  /** The bytes are in a comment of the function, two to a UTF-16 unit. */
  function takePiece(holder: () => void): void {
    const text = holder.toString()
    const letters = new Uint16Array(text.length - '()=>{/**/}'.length)
    for (let i = 0; i < letters.length; i++) letters[i] = text.charCodeAt(i + '()=>{/*'.length)
    pieces.push(new Uint8Array(letters.buffer))
  }

  /** A message is its text followed by its byte arrays. */
  function takeMessage(number: number, sizes: number[]): void {
    const [text, ...bytes] = sizes.map(takeBytes)
    // Pieces hold whole UTF-16 units, so a message of odd length has a padding byte.
    if (sizes.reduce((sum, size) => sum + size, 0) % 2 === 1) takeBytes(1)
    // One post for all messages that arrived together.
    if (messages.length === 0) queueMicrotask(postMessages)
    messages.push([number, decoder.decode(text), bytes])
  }

  function takeBytes(size: number): Uint8Array<ArrayBuffer> {
    const whole = new Uint8Array(size)
    for (let at = 0, piece = pieces[0]; at < size && piece; piece = pieces[0]) {
      const part = piece.subarray(0, size - at)
      whole.set(part, at)
      at += part.length
      if (part.length < piece.length) pieces[0] = piece.subarray(part.length)
      else pieces.shift()
    }
    return whole
  }

  function postMessages(): void {
    postMessage(messages, { transfer: messages.flatMap(([, , bytes = []]) => bytes.map((part) => part.buffer)) })
    messages = []
  }

  Object.assign(globalThis, {
    desktopPiece: takePiece,
    desktopTake: takeMessage,
  })
  postMessage('ready')
}
