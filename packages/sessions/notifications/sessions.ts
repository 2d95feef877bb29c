import type { SessionManager } from '../session/manager.ts'
import type { SessionEvent } from '../session/records.ts'
import type { NotificationInput, Notify, Resolve } from './service.ts'

/** Maps a session's error to the reason why the server's host key was refused. */
const HOSTKEY_REFUSALS: Readonly<Record<string, string>> = {
  HOSTKEY_REJECTED: 'hostkey-rejected',
  HOSTKEY_REVOKED: 'hostkey-revoked',
}

/** The phase of a session that has been connected, or that is reconnecting. */
type Phase = 'ready' | 'reconnecting'

/**
 * Reports sessions that are disconnected, reconnected, or refused because of their host key. Returns the unsubscribe
 * function.
 */
export function watchSessions(sessions: SessionManager, notify: Notify, resolve: Resolve): () => void {
  const phases = new Map<string, Phase>()
  return sessions.onState((event) => {
    const { sessionId, state } = event
    const report = reportOf(event, phases.get(sessionId))
    if (state === 'ready') for (const name of ['down', 'gave-up'] as const) resolve(keyOf(sessionId, name))
    if (state === 'ready' || state === 'reconnecting') phases.set(sessionId, state)
    else if (state === 'error' || state === 'closed') phases.delete(sessionId)
    if (!report) return
    const { hostId, label } = sessions.session(sessionId)
    notify({
      ...report,
      params: { host: label, ...report.params },
      source: { sessionId, ...(hostId && { hostId }) },
    })
  })
}

function reportOf(
  { sessionId, state, error, attempt }: SessionEvent,
  phase: Phase | undefined,
): NotificationInput | undefined {
  if (state === 'ready' && phase === 'reconnecting')
    return { kind: 'session.reconnected', actions: ['open-session'], dedupeKey: keyOf(sessionId, 'up') }
  // Without an attempt number, the person has started the reconnect.
  if (state === 'reconnecting' && phase !== 'reconnecting' && attempt !== undefined)
    return {
      kind: 'session.disconnected',
      params: { retrying: true },
      actions: ['open-session'],
      dedupeKey: keyOf(sessionId, 'down'),
    }
  if (state !== 'error') return undefined

  const reason = HOSTKEY_REFUSALS[error?.kind ?? '']
  if (reason) return { kind: 'session.security', params: { reason }, actions: ['open-session'] }
  // The connect screen shows why a first connect failed.
  if (!phase) return undefined
  const hasGivenUp = phase === 'reconnecting'
  return {
    kind: hasGivenUp ? 'session.reconnectFailed' : 'session.disconnected',
    error,
    // Who has lost the access to the host cannot reach it again.
    actions: error?.kind === 'ACCESS_ENDED' ? ['open-session'] : ['reconnect', 'open-session'],
    dedupeKey: keyOf(sessionId, hasGivenUp ? 'gave-up' : 'down'),
  }
}

const keyOf = (sessionId: string, name: 'up' | 'down' | 'gave-up'): string => `session:${sessionId}:${name}`
