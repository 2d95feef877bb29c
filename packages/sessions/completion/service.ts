import { setTimeout as delay } from 'node:timers/promises'
import { personalVault } from '#core-model/records/personal-vault'
import { isRecord } from '#crypto/envelope'
import type { Store } from '#store/store'
import type { PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { routeOf } from '../connect/spec.ts'
import type { SessionManager } from '../session/manager.ts'
import type { Session } from '../session/session.ts'
import type { ShownLine } from '../session/shell-line.ts'
import { type CompletionExec, sshCompletionExec } from './exec.ts'
import { foregroundProbe } from './folder.ts'
import { type HostHistory, NO_HISTORY, readHistory } from './history.ts'
import { COMMANDS_KEY, Inventory } from './inventory.ts'
import { CachedValue } from './cached-value.ts'
import { Lookups } from './lookups.ts'
import { CompletionSession } from './session.ts'
import { type ReadySnippet, readSnippets } from './snippets.ts'

export const ONE_CHANNEL_NOTICE = 'Autocomplete disabled: server allows one session channel'

/**
 * Servers count a channel for a short time after its command has ended, and other commands of the application use
 * channels too. A host is marked permanently, so this takes several refusals.
 */
const MAX_CHANNEL_PROBES = 5
const REFUSALS_FOR_MARK = 3
const NEXT_CHANNEL_PROBE_MS = 1000

export interface CompletionPlace {
  session: Pick<Session, 'charset' | 'shellPid'> & { line: Pick<ShownLine, 'isOwnPrompt' | 'isForProgram'> }
  hostId: string | null
  /** The session's own SSH connection. */
  connId: string | null
  /** For local shells. */
  exec: CompletionExec | null
  /** Whether lookups on the host are allowed. */
  hostLookup: boolean
  /** The cache key for the commands, if not the host's id. */
  cacheKey: string | null
  /** The initial folder of a local shell. By default the home folder. */
  folder?: string | undefined
}

type Deps = Pick<SessionDeps, 'core' | 'entities' | 'history' | 'vaults' | 'meta' | 'clock'>

/** Command completion for the terminals of one profile. */
export class AutocompleteService {
  readonly #sessions: SessionManager
  readonly #deps: Deps
  readonly #channels = new WeakMap<PoolConnection, Promise<boolean>>()
  /** By host id. */
  readonly #histories = new Map<string | null, CachedValue<HostHistory>>()
  /** By host id. */
  readonly #snippets = new Map<string | null, CachedValue<ReadySnippet[]>>()

  constructor(sessions: SessionManager, deps: Deps) {
    this.#sessions = sessions
    this.#deps = deps
  }

  /** Does not contact the host before the first lookup. */
  open({ session, hostId, connId, exec, hostLookup, cacheKey, folder = '~' }: CompletionPlace): CompletionSession {
    const { clock } = this.#deps
    const { charset } = session
    const openExec = exec ? async () => exec : connId && (() => this.#openSshExec(connId, hostId, charset))
    return new CompletionSession({
      history: this.#historyOf(hostId),
      snippets: this.#snippetsOf(hostId),
      lookups: hostLookup && openExec ? new Lookups(openExec, clock) : null,
      inventory: new Inventory(this.#deps, hostLookup ? (cacheKey ?? hostId) : null, this.#routeOf(connId)),
      foreground: foregroundProbe(session.shellPid),
      shellLine: session.line,
      charset,
      folder,
    })
  }

  /**
   * Whether the server allows a command in addition to the terminal. Checked once per connection; a saved host that
   * refuses is marked on this device, and never checked again.
   */
  async probeConnection(connId: string, hostId: string | null): Promise<boolean> {
    const connection = this.#sessions.connections.get(connId)
    if (!connection) return false
    const known = this.#channels.get(connection)
    if (known) return known
    const answer = this.#probe(connection, hostId).catch(() => false)
    this.#channels.set(connection, answer)
    return answer
  }

  /** Whether the machine that the host leads to allows no second channel. Earlier versions marked only the host. */
  async isDisabledForHost(hostId: string, connId: string | null): Promise<boolean> {
    const mark = await this.#deps.meta.get(markOf(hostId))
    if (!isRecord(mark) || mark['disabled'] !== true) return false
    const route = this.#routeOf(connId)
    return route === undefined || mark['route'] === undefined || mark['route'] === route
  }

  noteHistoryChanged(): void {
    for (const history of this.#histories.values()) history.noteChange()
  }

  noteSnippetsChanged(): void {
    for (const snippets of this.#snippets.values()) snippets.noteChange()
  }

  #routeOf(connId: string | null): string | undefined {
    const connection = connId === null ? undefined : this.#sessions.connections.get(connId)
    return connection && routeOf(connection.built)
  }

  #historyOf(hostId: string | null): CachedValue<HostHistory> {
    const { history: stored, clock } = this.#deps
    const read = async () => {
      const vaultId = await this.#vaultOf(hostId)
      return readHistory(vaultId ? await stored.commandsOf(vaultId, hostId) : [], hostId, clock())
    }
    const history = this.#histories.get(hostId) ?? new CachedValue(read, NO_HISTORY)
    this.#histories.set(hostId, history)
    return history
  }

  /** Those of the person, and of the host's vault. */
  #snippetsOf(hostId: string | null): CachedValue<ReadySnippet[]> {
    const read = async () => {
      const vaultIds = new Set([await this.#vaultOf(hostId), await this.#vaultOf(null)])
      const lists = [...vaultIds].flatMap((id) => (id ? [this.#deps.entities.list('snippet', id)] : []))
      return readSnippets((await Promise.all(lists)).flat())
    }
    const snippets = this.#snippets.get(hostId) ?? new CachedValue(read, [])
    this.#snippets.set(hostId, snippets)
    return snippets
  }

  /** What belongs to no host belongs to the person: a shared vault must not put commands into their own shells. */
  async #vaultOf(hostId: string | null): Promise<string | undefined> {
    const { entities, vaults } = this.#deps
    return hostId === null ? personalVault(await vaults())?.id : (await entities.get(hostId))?.vaultId
  }

  /** Null on routers and Windows, where "sh" is another command or missing. */
  async #openSshExec(connId: string, hostId: string | null, charset: string): Promise<CompletionExec | null> {
    const { connections, osDetect } = this.#sessions
    const connection = connections.get(connId)
    if (!connection || !(await this.probeConnection(connId, hostId))) return null
    return (await osDetect.loginShell(connection)) ? sshCompletionExec(connections, connection, charset) : null
  }

  async #probe(connection: PoolConnection, hostId: string | null): Promise<boolean> {
    if (hostId !== null && (await this.isDisabledForHost(hostId, connection.connId))) return false
    const { connections, osDetect } = this.#sessions
    const { core, meta } = this.#deps
    // This runs a command of its own, which must not overlap with the checks below.
    await osDetect.loginShell(connection)
    let refusals = 0
    for (let count = 0; count < MAX_CHANNEL_PROBES && !connection.closed; count++) {
      if (count > 0) await delay(NEXT_CHANNEL_PROBE_MS)
      const wasAlone = connection.refs === 1
      const { connId } = connection
      const { secondChannel } = await connections.holding(connection, () => core.request('conn.probe', { connId }))
      if (secondChannel) return true
      // The core also reports a refusal if the connection was lost.
      if (!wasAlone || connection.refs !== 1 || connection.closed || ++refusals < REFUSALS_FOR_MARK) continue
      if (hostId !== null) await meta.set(markOf(hostId), { disabled: true, route: routeOf(connection.built) })
      return false
    }
    return false
  }
}

const markOf = (hostId: string) => `autocomplete.disabled.${hostId}` as const

/** The commands of one host take up to 20 KB on this device. */
export async function forgetDeletedHosts({ meta }: Pick<Store, 'meta'>): Promise<void> {
  for (const prefix of [COMMANDS_KEY, markOf('')] as const) await meta.deleteOrphans(`device.${prefix}`)
}
