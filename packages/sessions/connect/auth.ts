import { newId } from '#core-model/ids'
import { asksForPasswordChange, isPasswordPrompt } from '#core-model/connect/password-prompt'
import { personalVault } from '#core-model/records/personal-vault'
import type { ValueSource } from '#core-model/hosts/resolve-host'
import { warpgateApproval } from '#core-model/connect/warpgate'
import type { Params, Result } from '#rpc/methods'
import type { SessionDeps } from './ports.ts'
import { type BuiltSpec, type HopMeta, LINKED_KEY_PREFIX } from './spec.ts'
import { approvedPlace } from './team-guard.ts'
import { canEditVault, vaultOrPersonal } from './vaults.ts'

/** The limit of most servers. It is only displayed: the server decides. */
const MAX_PASSWORD_ATTEMPTS = 3

type Round = Params<'auth.prompt'>
type Ports = Pick<SessionDeps, 'vaults' | 'entities' | 'writer' | 'meta' | 'prompts' | 'clock'>

/** The state of the questions in one attempt to connect. */
export interface AuthScope {
  readonly hops: readonly HopMeta[]
  /** The keys whose passphrase is already part of the request. */
  readonly passphraseInSpec: ReadonlySet<string>
  readonly interactive: boolean
  readonly progressId?: string
  /** A question could not be shown, because the attempt is not interactive. */
  needsInput: boolean
  /** The last password that was typed for each hop. Saved once the hop accepts it. */
  readonly pendingSaves: Map<number, { username: string; password: string; save: boolean }>
  readonly passwordAsks: Map<number, number>
}

/** Without `built`, for a question that belongs to no attempt. */
export function newAuthScope(built?: BuiltSpec, interactive = true, progressId?: string): AuthScope {
  const keys = built?.spec.hops.flatMap(({ auth }) => auth.keys ?? []) ?? []
  return {
    hops: built?.hops ?? [],
    passphraseInSpec: new Set(keys.filter(({ passphrase }) => passphrase !== undefined).map(({ keyRef }) => keyRef)),
    interactive,
    progressId,
    needsInput: false,
    pendingSaves: new Map(),
    passwordAsks: new Map(),
  }
}

export function isJump({ hops }: AuthScope, index: number | undefined): true | undefined {
  return (index !== undefined && index < hops.length - 1) || undefined
}

/** Asks the person the questions of a login, and remembers the answers so that none is asked twice. */
export class AuthBroker {
  readonly #ports: Ports
  readonly #passphrases = new Map<string, string>()
  readonly #usernames = new Map<string, string>()
  readonly #passwords = new Map<string, string>()

  constructor(ports: Ports) {
    this.#ports = ports
  }

  get passphrases(): ReadonlyMap<string, string> {
    return this.#passphrases
  }

  /** Passphrases are remembered until the application locks. */
  forgetPassphrases(): void {
    this.#passphrases.clear()
  }

  rememberedUsername(hop: HopMeta): string | undefined {
    return this.#usernames.get(hop.hopKey)
  }

  rememberedPassword(hop: HopMeta, username: string): string | undefined {
    return this.#passwords.get(loginKey(hop, username))
  }

  forgetTyped(hop: HopMeta, username: string): void {
    this.#usernames.delete(hop.hopKey)
    this.#passwords.delete(loginKey(hop, username))
  }

  async canSave(hop: HopMeta | undefined): Promise<boolean> {
    return !!hop?.hostId && canEditVault(vaultOrPersonal(await this.#ports.vaults(), hop.vaultId))
  }

  async authPrompt(round: Round, scope: AuthScope): Promise<Result<'auth.prompt'>> {
    if (round.prompts.length === 0 && !warpgateApproval(round)) return { answers: [] }
    if (!scope.interactive) return refuse(scope)
    const { hop: index, username } = round
    const isPassword = isPasswordPrompt(round)
    const earlierAsks = scope.passwordAsks.get(index) ?? 0
    if (isPassword) scope.passwordAsks.set(index, earlierAsks + 1)
    const isRetry = isPassword && earlierAsks > 0 && earlierAsks < MAX_PASSWORD_ATTEMPTS
    const canSave = isPassword && (await this.canSave(scope.hops[index]))
    const answer = await this.#ports.prompts.request('auth', {
      ...round,
      canSave,
      jump: isJump(scope, index),
      attemptsLeft: isRetry ? MAX_PASSWORD_ATTEMPTS - earlierAsks : undefined,
      progressId: scope.progressId,
    })
    if ('cancel' in answer) return answer

    const { answers, save = false } = answer
    const [password] = answers
    if (isPassword && password !== undefined)
      scope.pendingSaves.set(index, { username, password, save: save && canSave })
    // The one typed before is then no longer valid.
    else if (round.prompts.some(({ prompt }) => asksForPasswordChange(prompt))) scope.pendingSaves.delete(index)
    return { answers }
  }

  async passphrase(request: Params<'auth.passphrase'>, scope: AuthScope): Promise<Result<'auth.passphrase'>> {
    const { keyRef, hop, attempt } = request
    const cached = this.#passphrases.get(keyRef)
    if (cached !== undefined && attempt === 1 && !scope.passphraseInSpec.has(keyRef)) return { passphrase: cached }
    this.#passphrases.delete(keyRef)
    if (!scope.interactive) return refuse(scope)
    const answer = await this.#ports.prompts.request('passphrase', {
      ...request,
      keyLabel: await keyLabelOf(this.#ports, keyRef),
      hopLabel: scope.hops[hop ?? -1]?.label,
      jump: isJump(scope, hop),
      progressId: scope.progressId,
    })
    if ('cancel' in answer) return answer
    if (answer.remember) this.#passphrases.set(keyRef, answer.passphrase)
    return { passphrase: answer.passphrase }
  }

  /** Asks before the hop is dialled. Null if the person enters none. */
  async promptUsername(scope: AuthScope, index: number): Promise<string | null> {
    const hop = scope.hops[index]!
    const canSave = await this.canSave(hop)
    const answer = await this.#ports.prompts.request('auth', {
      // These two empty values tell the window that the question is not from a server.
      connId: '',
      username: '',
      hop: index,
      label: hop.label,
      kind: 'keyboard-interactive',
      name: 'Username',
      instruction: `Enter the username for ${hop.label}`,
      prompts: [{ prompt: 'Username:', echo: true }],
      canSave,
      jump: isJump(scope, index),
      progressId: scope.progressId,
    })
    if ('cancel' in answer) return null
    const username = answer.answers[0]?.trim()
    if (!username) return null
    if (answer.save && canSave) await this.saveOnHost(hop, { username })
    this.#usernames.set(hop.hopKey, username)
    return username
  }

  /** Saves the passwords of the hops that accepted them. All are remembered in memory, even if saving one fails. */
  async commitSaves({ pendingSaves, hops }: AuthScope, failedHop = hops.length): Promise<void> {
    const passed = hops.slice(0, failedHop).flatMap((hop, index) => {
      const typed = pendingSaves.get(index)
      return typed ? [{ ...typed, hop }] : []
    })
    pendingSaves.clear()
    for (const { hop, username, password } of passed) this.#passwords.set(loginKey(hop, username), password)
    for (const { hop, username, password, save } of passed) if (save) await this.#savePassword(hop, username, password)
  }

  /** Saves into the host's own configuration. Does nothing if the host was deleted. */
  async saveOnHost({ hostId }: HopMeta, login: { username: string } | { password: string }): Promise<void> {
    if (hostId === null) return
    await this.#ports.writer.update(
      hostId,
      (host) => (host.type === 'host' ? { ...host, config: { ...host.config, ...login } } : undefined),
      { ownEdit: true },
    )
  }

  /** Saves the password in the record that the hop's login comes from. */
  async #savePassword(hop: HopMeta, username: string, password: string): Promise<void> {
    const { writer, clock } = this.#ports
    const sources = [hop.resolved.effectivePassword.source, hop.resolved.effectiveUsername.source]
    const { hostId, resolved } = hop
    for (const kind of ['identity', 'personal'] satisfies ValueSource['kind'][]) {
      const id = sources.find((source) => source.kind === kind)?.id
      if (id === undefined) continue
      let isSaved = false
      await writer.update(id, (login) => {
        if (login.type !== 'identity' && login.type !== 'personal_credential') return undefined
        isSaved = true
        return { ...login, password }
      })
      if (isSaved) return
    }
    if (!resolved.credentialsFromPersonal.value) return this.saveOnHost(hop, { password })
    // The shared host itself would never use it, and everybody who can read the host would see it.
    const vault = personalVault(await this.#ports.vaults())
    if (!vault || hostId === null) return
    const record = { id: newId(), vaultId: vault.id, createdAt: clock(), updatedAt: clock() }
    const savedFor = await approvedPlace(this.#ports.meta, hostId)
    await writer.save({ ...record, type: 'personal_credential', targetHostId: hostId, username, password, savedFor })
  }
}

export async function keyLabelOf({ entities }: Pick<Ports, 'entities'>, keyRef: string): Promise<string | undefined> {
  if (keyRef.startsWith(LINKED_KEY_PREFIX)) return keyRef.slice(LINKED_KEY_PREFIX.length)
  // A missing label must not make the login fail.
  const key = await entities.get(keyRef).catch(() => undefined)
  return key?.type === 'key' ? key.label : undefined
}

function refuse(scope: AuthScope): { cancel: true } {
  scope.needsInput = true
  return { cancel: true }
}

function loginKey({ hopKey }: HopMeta, username: string): string {
  return `${hopKey}|${username}`
}
