/** Reads the body of a response as text. Throws `tooLarge` as soon as it exceeds `maxBytes`. */
export async function readCapped(response: Response, maxBytes: number, tooLarge: Error): Promise<string> {
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel()
    throw tooLarge
  }
  const pieces: Uint8Array[] = []
  let bytes = 0
  for await (const piece of response.body ?? []) {
    bytes += piece.length
    if (bytes > maxBytes) throw tooLarge
    pieces.push(piece)
  }
  return Buffer.concat(pieces).toString()
}
