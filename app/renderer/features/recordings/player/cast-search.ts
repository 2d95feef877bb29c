import { useEffect, useRef, useState } from 'react'
import type { CastMatch } from '#core-model/terminal/asciicast'
import type { CastPieces } from './cast-pieces.ts'
import type { CastSearchAnswer, CastSearchRequest } from './cast-search-worker.ts'

/**
 * The matches of the newest query that has been answered. A worker searches, since the first search of a large recording
 * takes a second. It starts with the first query.
 */
export function useCastSearch(pieces: CastPieces, query: string): CastMatch[] | undefined {
  const [answer, setAnswer] = useState<CastSearchAnswer>()
  const worker = useRef<Worker>(undefined)

  useEffect(
    () => () => {
      worker.current?.terminate()
      worker.current = undefined
    },
    [pieces],
  )
  useEffect(() => {
    if (query === '') return
    const post = (request: CastSearchRequest) => worker.current?.postMessage(request)
    if (!worker.current) {
      worker.current = new Worker(new URL('./cast-search-worker.ts', import.meta.url), { type: 'module' })
      worker.current.onmessage = ({ data }: MessageEvent<CastSearchAnswer>) => setAnswer(data)
      post({ pieces })
    }
    post({ query })
  }, [pieces, query])

  return query === '' ? undefined : answer?.matches
}
