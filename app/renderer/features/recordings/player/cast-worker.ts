import { messageOf } from '#core-model/errors'
import { type Cast, type CastMatch, parseAsciicast, searchCast } from '#core-model/terminal/asciicast'

/** The recording comes first, as the main process deflated it, then one query after another. */
export type CastRequest = { pieces: readonly Uint8Array[] } | { query: string }

/** The damage says at which line a recording cannot be read. */
export type CastAnswer = { cast: Cast } | { damage: string } | { matches: CastMatch[] }

let reading: Promise<Cast> | undefined

addEventListener('message', async ({ data }: MessageEvent<CastRequest>) => {
  if ('pieces' in data) {
    reading = readCast(data.pieces)
    answer(
      await reading.then(
        (cast) => ({ cast }),
        (error: unknown) => ({ damage: messageOf(error) }),
      ),
    )
  } else {
    const { events } = await reading!
    answer({ matches: searchCast(events, data.query) })
  }
})

const answer = (message: CastAnswer): void => postMessage(message)

async function readCast(pieces: readonly Uint8Array[]): Promise<Cast> {
  return parseAsciicast(await Promise.all(pieces.map(inflate)))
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
