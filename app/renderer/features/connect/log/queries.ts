import { skipToken, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ConnLogEntry } from '#contract/ipc/views/sessions'
import { invoke } from '../../../bridge.ts'

const SESSION_LOG_MS = 1500
const CONNECT_LOG_MS = 1000

/** A log is never taken from the cache, and an answer that brings nothing new keeps its identity, so nothing is drawn. */
const LIVE = { staleTime: 0, gcTime: 0 }

export function useSessionLog(sessionId: string | null) {
  return useQuery({
    ...LIVE,
    queryKey: ['session.connectionLog', sessionId],
    queryFn: sessionId ? async () => (await invoke('session.connectionLog', { sessionId })).entries : skipToken,
    refetchInterval: SESSION_LOG_MS,
  })
}

/** Kept current while `isOpen`, and read a last time when the attempt settles. A failure leaves the lines as they are. */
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
