import { type FetchQueryOptions, type QueryClient, type QueryKey, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { useIsAppBlocked } from '../state/lock.ts'
import type { NavItem } from './registry.ts'

type ReadList = NonNullable<NavItem['lists']>[number]

/** Keeps the answer for as long as the window is open. */
export const readAhead =
  <Rows, Key extends QueryKey>(query: FetchQueryOptions<Rows, Error, Rows, Key>): ReadList =>
  (client) =>
    client.prefetchQuery({ ...query, gcTime: Infinity })

/**
 * Reads the lists of all destinations while the window is idle: nobody who opens a screen should wait the half second
 * that 20,000 rows take.
 */
export function useListsAhead(items: readonly NavItem[]): void {
  const client = useQueryClient()
  const isAppBlocked = useIsAppBlocked()
  useEffect(() => {
    if (isAppBlocked) return undefined
    const end = new AbortController()
    const lists = items.flatMap((item) => item.lists ?? [])
    void readInTurn(lists, client, end.signal)
    return () => end.abort()
  }, [client, items, isAppBlocked])
}

/** A list that somebody opens meanwhile waits for one of these at most. */
async function readInTurn(lists: readonly ReadList[], client: QueryClient, signal: AbortSignal): Promise<void> {
  for (const read of lists) {
    await new Promise((resolve) => requestIdleCallback(resolve))
    if (signal.aborted) return
    await read(client)
  }
}
