import { messageOf } from '#core-model/errors'
import { type Cast, type CastEvent, type CastMatch, parseAsciicast, searchCast } from '#core-model/terminal/asciicast'

/** First the recording as deflated by the main process, then the queries. */
export type CastRequest = { pieces: readonly Uint8Array[] } | { query: string }

/** The events are sent in parts, then the header. `damage` tells in which line a recording cannot be read. */
export type CastAnswer =
  | { events: CastEvent[] }
  | { header: Cast['header'] }
  | { damage: string }
  | { matches: CastMatch[] }

/** In characters. Copying 50 MB to the page at once takes several times as long as in parts of this size. */
const PART_LENGTH = 1_000_000
/** The overhead of an event, in characters. */
const EVENT_LENGTH = 100

let reading: Promise<Cast> | undefined

addEventListener('message', async ({ data }: MessageEvent<CastRequest>) => {
  if ('pieces' in data) {
    reading = readCast(data.pieces)
    await reading.then(answerCast, (error: unknown) => answer({ damage: messageOf(error) }))
  } else {
    const { events } = await reading!
    answer({ matches: searchCast(events, data.query) })
  }
})

const answer = (message: CastAnswer): void => postMessage(message)

function answerCast({ header, events }: Cast): void {
  let [start, length] = [0, 0]
  events.forEach(([, , data], at) => {
    length += data.length + EVENT_LENGTH
    if (length < PART_LENGTH) return
    answer({ events: events.slice(start, at + 1) })
    start = at + 1
    length = 0
  })
  answer({ events: events.slice(start) })
  answer({ header })
}

async function readCast(pieces: readonly Uint8Array[]): Promise<Cast> {
  return parseAsciicast(await Promise.all(pieces.map(inflate)))
}

/** Twice as fast as `Response`. */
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
