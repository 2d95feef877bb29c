import { type CastEvent, type CastMatch, parseAsciicast, searchCast } from '#core-model/terminal/asciicast'

/** The recording comes first, then one query after another. */
export type CastSearchRequest = { cast: string } | { query: string }

export interface CastSearchAnswer {
  query: string
  matches: CastMatch[]
}

let events: readonly CastEvent[] = []

addEventListener('message', ({ data }: MessageEvent<CastSearchRequest>) => {
  if ('cast' in data) events = parseAsciicast(data.cast).events
  else postMessage({ query: data.query, matches: searchCast(events, data.query) } satisfies CastSearchAnswer)
})
