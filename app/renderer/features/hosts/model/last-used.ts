import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { invoke } from '../../../bridge.ts'
import type { LastUsed } from './sorting.ts'

/** When the person last connected to each host, on any of their devices. Connections of teammates do not count. */
export function useLastUsed(): LastUsed {
  const { data } = useQuery({
    // Fetched again after each connection.
    queryKey: ['entities', 'connection_history', 'last'],
    queryFn: () => invoke('history.lastConnected'),
  })
  return useMemo(() => new Map(Object.entries(data ?? {})), [data])
}
