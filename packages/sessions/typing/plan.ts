import type { SessionProtocol } from '#core-model/connect/session-request'
import { snippetBuiltins } from '#core-model/snippets/snippet-template'
import { tmuxSessionNameFor } from '#core-model/hosts/tmux'
import type { SessionDeps } from '../connect/ports.ts'
import type { ResolvedTarget } from '../connect/target.ts'
import { vaultOrPersonal } from '../connect/vaults.ts'
import type { FilledScript } from './snippet-runner.ts'

/** What a session gets besides its terminal. */
export interface Plan {
  /** The vault in which its commands are recorded. */
  vaultId: string
  hostId: string | null
  /** Whether its commands are recorded. Without autocomplete, nobody would expect that. */
  keepsCommands: boolean
  shellIntegration: boolean
  startup: (FilledScript & { name: string; isNote: boolean }) | null
  /** The tmux session that the host's settings name. */
  tmux: string | null
}

/** Null for a local shell or a serial line, which have no host. */
export async function planSession(
  deps: Pick<SessionDeps, 'entities' | 'vaults'>,
  protocol: SessionProtocol,
  target?: ResolvedTarget,
): Promise<Plan> {
  const vaultId = vaultOrPersonal(await deps.vaults(), target?.vaultId ?? null)?.id
  if (!vaultId) throw new Error('No personal vault')
  if (!target?.host)
    return { vaultId, hostId: null, keepsCommands: true, shellIntegration: false, startup: null, tmux: null }

  const { host } = target
  const config = target.ctx.resolved
  const snippetId = config.startupSnippetId.value
  // A snippet that cannot be read is ignored.
  const stored = await deps.entities.find('snippet', snippetId, host.vaultId).catch(() => undefined)
  const snippet = stored?.kind !== 'macro' ? stored : undefined
  const script = snippet?.script ?? config.startupCommand.value
  const builtins = snippetBuiltins(host, config.effectiveUsername.value, config.sshPort.value)
  const isSsh = protocol === 'ssh'
  return {
    vaultId,
    hostId: host.id,
    // The general setting is asked again for each command.
    keepsCommands: config.autocomplete.source.kind === 'default' || config.autocomplete.value !== false,
    shellIntegration: isSsh && config.shellIntegration.value === true,
    startup: script ? { name: snippet?.name ?? script, script, builtins, isNote: snippet?.kind === 'note' } : null,
    tmux: isSsh && config.tmuxAttach.value ? (config.tmuxSession.value ?? tmuxSessionNameFor(host.label)) : null,
  }
}
