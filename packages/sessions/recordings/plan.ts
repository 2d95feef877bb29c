import type { SessionRecording } from '#core-model/terminal/session-recording'
import { isEditable } from '#core-model/records/rights'
import type { SessionDeps } from '../connect/ports.ts'
import type { ResolvedTarget } from '../connect/target.ts'
import { vaultOrPersonal } from '../connect/vaults.ts'

export type RecordingMode = Pick<SessionRecording, 'reason' | 'input'>

/** What is recorded of a session. */
export interface RecordingPlan {
  vaultId: string
  teamId: string | null
  hostId: string | null
  isLogged: boolean
  /** Null if neither the host nor its team requires a recording. The person can still start one. */
  recording: RecordingMode | null
}

type Target = Pick<ResolvedTarget, 'host' | 'vaultId' | 'ctx'>

/** Local shells and serial lines have no target. */
export async function planRecording(deps: Pick<SessionDeps, 'vaults'>, target?: Target): Promise<RecordingPlan> {
  const vault = vaultOrPersonal(await deps.vaults(), target?.vaultId ?? null)
  if (!vault) throw new Error('No personal vault')
  const isTeams = vault.kind === 'team'
  const config = target?.host ? target.ctx.resolved : undefined
  const reason = isTeams && vault.recordSessions ? 'team' : config?.recordSessions.value ? 'host' : undefined
  return {
    vaultId: vault.id,
    teamId: isTeams ? vault.teamId : null,
    hostId: target?.host?.id ?? null,
    isLogged: vault.loggingEnabled && isEditable(vault) && config?.sessionLogging.value !== false,
    recording: config && reason ? { reason, input: config.recordInput.value === true } : null,
  }
}
