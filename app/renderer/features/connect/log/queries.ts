import { skipToken, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ConnLogEntry } from '#contract/ipc/views/sessions'
import { invoke } from '../../../bridge.ts'

const SESSION_LOG_MS = 1500
const CONNECT_LOG_MS = 1000

/** A log is never read from the cache. An answer without news keeps its identity, so that nothing renders. */
const LIVE = { staleTime: 0, gcTime: 0 }

export function useSessionLog(sessionId: string | null) {
  return useQuery({
    ...LIVE,
    queryKey: ['session.connectionLog', sessionId],
    queryFn: sessionId ? async () => (await invoke('session.connectionLog', { sessionId })).entries : skipToken,
    refetchInterval: SESSION_LOG_MS,
  })
}

/** Refreshed while `isOpen`, and once more when the attempt settles. An error leaves the lines as they are. */
export function useConnectLog(id: string, isOpen: boolean, isSettled: boolean): ConnLogEntry[] {
  const { data = [], refetch } = useQuery({
    ...LIVE,
    queryKey: ['session.connectProgress', id],
    queryFn: async () => (await invoke('session.connectProgress', { id })).log,
    enabled: isOpen && !isSettled,
    refetchInterval: CONNECT_LOG_MS,
  })
  useEffect(() => {
    if (isOpen && isSettled) void refetch()
  }, [isOpen, isSettled, refetch])
  return data
}
