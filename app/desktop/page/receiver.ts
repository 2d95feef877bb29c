/**
 * Runs in a worker beside the page. Byte arrays come here as text and go on to the page as buffers, so that the page's
 * own thread stays free to draw.
 */
export function startReceiver(): void {
  const pieces: Uint8Array<ArrayBuffer>[] = []
  Object.assign(globalThis, {
    desktopPiece: (text: string) => {
      pieces.push(Uint8Array.fromBase64(text))
    },
    desktopTake: (number: number, text: string, sizes: number[]) => {
      const bytes = sizes.map((size) => (pieces[0]?.length === size ? (pieces.shift() ?? join(size)) : join(size)))
      postMessage([number, text, bytes], { transfer: bytes.map((part) => part.buffer) })
    },
  })
  postMessage('ready')

  function join(size: number): Uint8Array<ArrayBuffer> {
    const whole = new Uint8Array(size)
    for (let at = 0; at < size;) {
      const piece = pieces.shift()
      if (!piece) break
      whole.set(piece, at)
      at += piece.length
    }
    return whole
  }
}
