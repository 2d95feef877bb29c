/** A recording as it comes from the main process: some lines in each piece, deflated. */
export type CastPieces = readonly Uint8Array[]

/** Takes them as they come. */
export async function* castText(
  pieces: Iterable<Uint8Array | Promise<Uint8Array>>,
): AsyncGenerator<string, void, void> {
  for await (const piece of pieces) yield await inflate(piece)
}

/** Twice as quick as to have a `Response` do it. */
async function inflate(piece: Uint8Array): Promise<string> {
  const { readable, writable } = new DecompressionStream('deflate-raw')
  const writer = writable.getWriter()
  const written = writer.write(new Uint8Array(piece)).then(() => writer.close())
  const decoder = new TextDecoder()
  let text = ''
  for await (const part of readable) text += decoder.decode(part, { stream: true })
  await written
  return text
}
