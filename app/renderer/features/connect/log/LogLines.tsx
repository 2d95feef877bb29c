/*
 * Reads connection logs from the main process, draws them as a virtual list and formats them for
 * the clipboard. One hook polls by session for as long as it is mounted, the other follows a
 * connection attempt and stops when that settles. The list and the copied text share `logTime`, so
 * their times agree.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ConnLogEntry } from '#contract/ipc/views/sessions'
import { invoke } from '../../../bridge.ts'
import { cn } from '../../../kit/cn.ts'
import { VirtualList } from '../../../kit/screens/VirtualList.tsx'

const LOG_LEVEL_CLASS = { debug: 'text-muted', info: 'text-text', warn: 'text-warning', error: 'text-danger' }
/**
 * Matches the line height of `text-xs/4.5`: 4.5 times 0.25rem is 18 pixels at a root size of 16. A
 * wrapped message is taller than this estimate.
 */
const LINE_PX = 18

const SESSION_LOG_MS = 1500
const CONNECT_LOG_MS = 1000

/** A log is never read from the cache. An answer without news keeps its identity, so that nothing renders. */
const LIVE = { staleTime: 0, gcTime: 0 }

interface LogLinesProps {
  entries: ConnLogEntry[]
  label: string
  /** Sets the maximum height. */
  className: string
}

export function LogLines({ entries, label, className }: LogLinesProps) {
  return (
    <VirtualList
      role="group"
      aria-label={label}
      tabIndex={0}
      items={entries}
      estimateSize={LINE_PX}
      inset={6}
      className={cn('h-auto rounded-md bg-hover px-3 font-mono text-xs/4.5 select-text', className)}
      renderItem={({ ts, level, msg }) => (
        <p className={cn('flex gap-2', LOG_LEVEL_CLASS[level])}>
          <span className="shrink-0 text-muted">{logTime(ts)}</span>
          <span className="w-10 shrink-0 uppercase">{level}</span>
          <span className="min-w-0 wrap-anywhere whitespace-pre-wrap">{msg}</span>
        </p>
      )}
    />
  )
}

/**
 * Without a session id, `skipToken` keeps the query from running.
 */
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
  // Settling disables the polling, which could miss the last lines. `refetch` works on a disabled
  // query too, and is also what loads the log if it is first opened after the end.
  useEffect(() => {
    if (isOpen && isSettled) void refetch()
  }, [isOpen, isSettled, refetch])
  return data
}

/** "09:05:03.007", in local time. */
function logTime(ts: number): string {
  const at = new Date(ts)
  // Padding keeps the columns aligned: 9, 5 and 3 become "09", "05" and "03".
  const clock = [at.getHours(), at.getMinutes(), at.getSeconds()].map((part) => String(part).padStart(2, '0'))
  return `${clock.join(':')}.${String(at.getMilliseconds()).padStart(3, '0')}`
}

export const formatLog = (entries: readonly ConnLogEntry[]): string =>
  entries.map(({ ts, level, msg }) => `${logTime(ts)} ${level.toUpperCase()} ${msg}`).join('\n')
