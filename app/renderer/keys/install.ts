import type { EntityView } from '#contract/ipc/views/entities'
import { messageOf } from '#core-model/errors'
import { invoke } from '../bridge.ts'
import { updateEntity } from '../state/entities.ts'
import type { IdentityView } from './key-facts.ts'

export type InstallResult =
  | { state: 'waiting' | 'running' | 'present' }
  | { state: 'added'; createdDir: boolean }
  | { state: 'failed'; reason: string }

export type InstallCounts = Record<'added' | 'present' | 'failed', number>

/** What to change for a host that logs in through an identity. */
export type KeyScope = 'identity' | 'host-only'

/**
 * One host after the other, since each may ask for its password. After an abort, the running request still finishes.
 */
export async function installOnHosts(
  keyId: string,
  hostIds: readonly string[],
  report: (hostId: string, result: InstallResult) => void,
  signal: AbortSignal,
  jobId: string,
): Promise<InstallCounts> {
  const counts = { added: 0, present: 0, failed: 0 }
  for (const hostId of hostIds) {
    if (signal.aborted) break
    report(hostId, { state: 'running' })
    const result = await invoke('keys.installOnHost', { keyId, hostId, jobId }).then(
      ({ outcome, createdDir }) => (outcome === 'added' ? { state: outcome, createdDir } : { state: outcome }),
      (error: unknown) => ({ state: 'failed' as const, reason: messageOf(error) }),
    )
    counts[result.state]++
    report(hostId, result)
  }
  return counts
}

/** Makes the host log in with the key, and returns which record was changed. */
export async function applyKeyToHost(
  host: EntityView<'host'>,
  keyId: string,
  through?: { identity: IdentityView; scope: KeyScope },
): Promise<'already' | 'host' | 'identity'> {
  if (through?.scope === 'identity') {
    if (through.identity.keyId === keyId) return 'already'
    await updateEntity(through.identity, { ...through.identity, keyId })
    return 'identity'
  }
  // Even a deleted identity has precedence over the host's own key.
  const hasIdentity = Boolean(host.config.identityId)
  if (!hasIdentity && host.config.keyId === keyId) return 'already'
  const config = { ...host.config, keyId }
  if (hasIdentity) config.identityId = null
  if (through?.identity.username && !config.username) config.username = through.identity.username
  await updateEntity(host, { ...host, config })
  return 'host'
}
