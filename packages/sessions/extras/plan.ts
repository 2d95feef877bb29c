/*
 * Works out what a session gets beside its terminal from the stored host and its resolved
 * settings: the vault for its commands, shell integration, a startup script and a tmux session. A
 * session without a stored host gets only the personal vault. Nothing is started here: the plan is
 * merely returned.
 */
import type { ResolvedHostConfig } from '#core-model/resolve-host'
import { snippetBuiltins } from '#core-model/snippet-template'
import { tmuxSessionNameFor } from '#core-model/tmux'
import type { SessionDeps } from '../connect/ports.ts'
import { personalVault, vaultOrPersonal } from '../connect/vaults.ts'
import type { SessionInfo } from '../session/records.ts'
import type { FilledScript } from './snippet-runner.ts'

export interface PlanPorts {
  deps: Pick<SessionDeps, 'entities' | 'vaults'>
  resolveHost(hostId: string): Promise<ResolvedHostConfig>
}

/** What a session gets beside its terminal. */
export interface Plan {
  /** Where its commands are kept. */
  vaultId: string
  /**
   * Null also if the id of the session leads to no host record.
   */
  hostId: string | null
  shellIntegration: boolean
  startup: (FilledScript & { isNote: boolean }) | null
  /** The tmux session that its host asks for. */
  tmux: string | null
}

export async function planSession(ports: PlanPorts, { hostId, protocol }: SessionInfo): Promise<Plan> {
  const { entities } = ports.deps
  const vaults = await ports.deps.vaults()
  const personal = personalVault(vaults)
  if (!personal) throw new Error('No personal vault')
  const host = hostId === null ? undefined : await entities.get(hostId)
  if (host?.type !== 'host')
    return { vaultId: personal.id, hostId: null, shellIntegration: false, startup: null, tmux: null }

  const config = await ports.resolveHost(host.id)
  const snippetId = config.startupSnippetId.value
  // One that cannot be read is none.
  const stored = snippetId ? await entities.get(snippetId).catch(() => undefined) : undefined
  const snippet = stored?.type === 'snippet' && stored.kind !== 'macro' ? stored : undefined
  // A macro counts as no snippet, so the startup command takes its place. An empty script does
  // not: `??` keeps it, and `startup` becomes null.
  const script = snippet?.script ?? config.startupCommand.value
  const builtins = snippetBuiltins(host, config.effectiveUsername.value, config.sshPort.value)
  // Other protocols still get the startup script, but neither shell integration nor tmux.
  const isSsh = protocol === 'ssh'
  return {
    vaultId: (vaultOrPersonal(vaults, host.vaultId) ?? personal).id,
    hostId: host.id,
    shellIntegration: isSsh && config.shellIntegration.value === true,
    startup: script ? { script, builtins, isNote: snippet?.kind === 'note' } : null,
    tmux: isSsh && config.tmuxAttach.value ? (config.tmuxSession.value ?? tmuxSessionNameFor(host.label)) : null,
  }
}
