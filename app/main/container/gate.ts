import { type InvokeChannel, LOCK_ALLOWED_INVOKES, UNAVAILABLE_ALLOWED_INVOKES } from '#contract/ipc/channels'
import { VelmarchError } from '#core-model/errors'
import { isAutomaticReport } from '#core-model/terminal/reports'
import { isRecord } from '#crypto/envelope'
import type { GateRequest } from '../ipc/router.ts'

/** Windows send these by themselves, on a timer or after a remote change. They must not delay the automatic lock. */
const PASSIVE: ReadonlySet<string> = new Set<InvokeChannel>([
  'app.info',
  'lock.status',
  'sync.status',
  'sync.summary',
  'xfer.list',
  'xfer.unfinished.list',
  'fwd.status',
  'session.connectionLog',
  'session.connectProgress',
  'account.status',
  'notifications.list',
  'notifications.attention',
  'notifications.triggers',
  'metrics.sample',
  'hosts.reachability',
  'hosts.status',
  'hosts.resolve',
  'entities.list',
  'entities.get',
  'history.list',
  'vaults.list',
  'teams.list',
  'policy.device',
  'policy.locks',
  'snapshots.list',
  'sshConfig.state',
  // A host can show and hide the bar with its metrics, which resizes the terminal.
  'session.resize',
  // A host that reports another folder changes the saved layout.
  'workspace.saveLastSession',
])

/** Why a container does not serve its windows. "setup": a new profile waits for its first passphrase. */
export type Unavailability = 'closed' | 'unavailable' | 'setup' | 'locked'

export function unavailableError(by: Unavailability, details?: unknown): VelmarchError {
  if (by === 'closed') return new VelmarchError('CLOSED', 'Velmarch is shutting down', details)
  if (by === 'unavailable') return new VelmarchError('PROFILE_UNAVAILABLE', 'Velmarch could not open its data', details)
  return new VelmarchError('LOCKED', 'Velmarch is locked', details)
}

export function passes({ kind, channel }: GateRequest, unavailability: Unavailability): boolean {
  if (kind === 'send') return false
  if (unavailability === 'unavailable') return UNAVAILABLE_ALLOWED_INVOKES.has(channel)
  if (unavailability === 'closed' && channel === 'lock.unlock') return false
  return LOCK_ALLOWED_INVOKES.has(channel) || (unavailability === 'setup' && channel === 'lock.setPin')
}

/** Whether a person caused the request. Of the messages, only typing counts, not a terminal's replies to its host. */
export function isActivity({ kind, channel, payload }: GateRequest): boolean {
  if (kind === 'invoke') return !PASSIVE.has(channel)
  const text = isRecord(payload) && payload['data']
  return channel.startsWith('session.write') && !(typeof text === 'string' && isAutomaticReport(text))
}
