import { type FetchQueryOptions, type QueryClient, type QueryKey, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { useIsAppBlocked } from '../state/lock.ts'
import { RECORDS } from '../state/queries.ts'
import type { NavItem } from './registry.ts'

/** As long as a screen may take to open, which must not share the page's thread with this. */
const REST_MS = 300
/** A page that draws without a pause, or shares its thread with another, may never be idle. */
const BUSY_MS = 5000

type ReadList = NonNullable<NavItem['lists']>[number]

/** Keeps the answer for as long as the window is open. Once it may be old, only whoever opens the screen asks again. */
export const readAhead =
  <Rows, Key extends QueryKey>(query: FetchQueryOptions<Rows, Error, Rows, Key>): ReadList =>
  (client) =>
    client.prefetchQuery({ ...query, gcTime: Infinity, staleTime: Infinity })

/**
 * Reads the lists of all destinations while the window is idle, and records again after a change of many: nobody who opens
 * a screen should wait the half second that 20,000 rows take, and neither should the next key.
 */
export function useListsAhead(items: readonly NavItem[]): void {
  const client = useQueryClient()
  const isAppBlocked = useIsAppBlocked()
  useEffect(() => {
    if (isAppBlocked) return undefined
    const end = new AbortController()
    const lists = items.flatMap((item) => item.lists ?? [])
    void keepRead(lists, client, end.signal)
    return () => end.abort()
  }, [client, items, isAppBlocked])
}

/** Begins none while the person clicks or types, so that whatever they open waits for one at most. */
async function keepRead(lists: readonly ReadList[], client: QueryClient, signal: AbortSignal): Promise<void> {
  let restsAt = 0
  const noteInput = (): void => void (restsAt = performance.now() + REST_MS)
  for (const type of ['keydown', 'click']) addEventListener(type, noteInput, { capture: true, signal })
  let change = Promise.withResolvers<void>()
  const stop = client.getQueryCache().subscribe((event) => {
    const isOutdated = event.type === 'updated' && event.action.type === 'invalidate'
    if (isOutdated && event.query.meta === RECORDS) change.resolve()
  })
  const end = (): void => {
    stop()
    change.resolve()
  }
  signal.addEventListener('abort', end, { once: true })

  for (; !signal.aborted; await change.promise) {
    change = Promise.withResolvers()
    for (const read of lists) {
      do await new Promise((resolve) => setTimeout(resolve, restsAt - performance.now()))
      while (performance.now() < restsAt)
      await new Promise((resolve) => requestIdleCallback(resolve, { timeout: BUSY_MS }))
      if (signal.aborted) return
      await read(client)
    }
  }
}
