import { useEffect, useState } from 'react'

/** Longer than a held key needs from row to row, and hardly noticed by a person who has arrived. */
const REST_MS = 150

/**
 * Whether the cursor has stayed on a row. What a detail loads waits for that: a file, a worker or a command on a host
 * for each row that is only passed would slow down the next step.
 */
export function useHasRested(rowId: string | undefined): boolean {
  const [rested, setRested] = useState<string>()
  useEffect(() => {
    const timer = setTimeout(() => setRested(rowId), REST_MS)
    return () => clearTimeout(timer)
  }, [rowId])
  return rowId === rested
}
