/*
 * Keeps one parsed recording in a worker and answers each query with its matches, together with
 * the query they belong to.
 */
import { type Cast, type CastMatch, parseAsciicast, searchCast } from '#core-model/terminal/asciicast'
import { type CastPieces, castText } from './cast-pieces.ts'

/** The recording comes first, then one query after another. */
export type CastSearchRequest = { pieces: CastPieces } | { query: string }

export interface CastSearchAnswer {
  query: string
  matches: CastMatch[]
}

let cast: Promise<Cast> | undefined

addEventListener('message', async ({ data }: MessageEvent<CastSearchRequest>) => {
  if ('pieces' in data) cast = parseAsciicast(castText(data.pieces))
  else {
    const { query } = data
    // A query that arrives during parsing waits here; without a recording it finds nothing.
    const matches = searchCast((await cast)?.events ?? [], query)
    postMessage({ query, matches } satisfies CastSearchAnswer)
  }
})
