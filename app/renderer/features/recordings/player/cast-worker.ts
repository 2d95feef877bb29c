import { messageOf } from '#core-model/errors'
import { AsciicastParser, type Cast, type CastEvent, type CastMatch, searchCast } from '#core-model/terminal/asciicast'

/** First the number of pieces, then the pieces in any order, as deflated by the main process, and then the queries. */
export type CastRequest = { count: number } | { place: number; piece: Uint8Array } | { query: string }

/** The events are sent as they are parsed, then the header. `damage` tells in which line a recording cannot be read. */
export type CastAnswer =
  | { events: CastEvent[] }
  | { header: Cast['header'] }
  | { damage: string }
  | { matches: CastMatch[] }

const pieces = new Map<number, PromiseWithResolvers<Uint8Array>>()
const events: CastEvent[] = []

addEventListener('message', ({ data }: MessageEvent<CastRequest>) => {
  if ('count' in data) void parse(data.count).catch((error: unknown) => answer({ damage: messageOf(error) }))
  else if ('piece' in data) pieceAt(data.place).resolve(data.piece)
  else answer({ matches: searchCast(events, data.query) })
})

const answer = (message: CastAnswer): void => postMessage(message)

async function parse(count: number): Promise<void> {
  const parser = new AsciicastParser()
  for (let place = 0; place < count; place++) {
    const parsed = parser.parse(await inflate(await pieceAt(place).promise))
    pieces.delete(place)
    answer({ events: parsed })
    for (const event of parsed) events.push(event)
  }
  answer({ header: parser.header })
}

function pieceAt(place: number): PromiseWithResolvers<Uint8Array> {
  const piece = pieces.get(place) ?? Promise.withResolvers()
  pieces.set(place, piece)
  return piece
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
