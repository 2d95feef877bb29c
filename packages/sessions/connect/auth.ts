import { newRecord } from '#core-model/ids'
import { Emitter } from '#core-model/emitter'
import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { asksForPasswordChange, isPasswordPrompt } from '#core-model/connect/password-prompt'
import { splitKnownHost } from '#core-model/hosts/known-hosts'
import type { PromptPayload } from '#core-model/connect/prompts'
import type { Entity } from '#core-model/records/entities'
import { personalVault } from '#core-model/records/personal-vault'
import type { ValueSource } from '#core-model/hosts/resolve-host'
import { warpgateApproval } from '#core-model/connect/warpgate'
import { isEditable } from '#core-model/records/rights'
import type { Params, Result } from '#rpc/methods'
import { toErrorData } from './errors.ts'
import type { SessionDeps } from './ports.ts'
import { SharedAnswers } from './shared-answers.ts'
import { type BuiltSpec, type HopMeta, LINKED_KEY_PREFIX, routeOf } from './spec.ts'
import { type RoutePorts, stillLeads } from './still-leads.ts'
import { approvedPlace } from './team-guard.ts'
import { vaultOrPersonal } from './vaults.ts'

const logger = createLogger('session-services:connections')

/** The limit of most servers. It is only displayed: the server decides. */
export const MAX_PASSWORD_ATTEMPTS = 3

type Round = Params<'auth.prompt'>
type Ports = RoutePorts & Pick<SessionDeps, 'writer' | 'meta' | 'prompts'>

/** The state of the questions in one attempt to connect. */
export interface AuthScope {
  readonly hops: readonly HopMeta[]
  readonly built?: BuiltSpec
  /** The keys whose passphrase is already part of the request. */
  readonly passphraseInSpec: ReadonlySet<string>
  readonly interactive: boolean
  /** A question could not be shown, because the attempt is not interactive. */
  needsInput: boolean
  /** The last password that was typed for each hop. Saved once the hop accepts it. */
  readonly pendingSaves: Map<number, { username: string; password: string; save: boolean }>
  readonly passwordAsks: Map<number, number>
  /** The hops whose host key is not the known one. What they accept says nothing about the host's password. */
  readonly unexpectedHops: Set<number>
}

/** Without `built`, for a question that belongs to no attempt. */
export function newAuthScope(built?: BuiltSpec, interactive = true): AuthScope {
  const keys = built?.spec.hops.flatMap(({ auth }) => auth.keys ?? []) ?? []
  return {
    hops: built?.hops ?? [],
    built,
    passphraseInSpec: new Set(keys.filter(({ passphrase }) => passphrase !== undefined).map(({ keyRef }) => keyRef)),
    interactive,
    needsInput: false,
    pendingSaves: new Map(),
    passwordAsks: new Map(),
    unexpectedHops: new Set(),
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
  /** By the machine and login. */
  readonly #passwords = new Map<string, string>()
  /** User names, passwords and passphrases. */
  readonly #typed = new SharedAnswers<string>()
  readonly #unsaved = new Emitter<[label: string]>(logger.warn, 'unsaved listener failed')

  constructor(ports: Ports) {
    this.#ports = ports
  }

  get passphrases(): ReadonlyMap<string, string> {
    return this.#passphrases
  }

  /** Called with the name of a host whose login could not be saved, although the person had asked for it. */
  onUnsaved(listener: (label: string) => void): () => void {
    return this.#unsaved.on(listener)
  }

  /** Passphrases are remembered until the application locks. */
  forgetPassphrases(): void {
    this.#passphrases.clear()
  }

  rememberedUsername(built: BuiltSpec, hop: number): string | undefined {
    return this.#usernames.get(unnamedRouteOf(built, hop))
  }

  rememberedPassword(built: BuiltSpec, hop: number): string | undefined {
    return this.#passwords.get(loginOf(built, hop))
  }

  forgetTyped(built: BuiltSpec, hop: number): void {
    this.#usernames.delete(unnamedRouteOf(built, hop))
    this.#passwords.delete(loginOf(built, hop))
  }

  async canSave(hop: HopMeta | undefined): Promise<boolean> {
    return !!hop?.hostId && isEditable(vaultOrPersonal(await this.#ports.vaults(), hop.vaultId))
  }

  /** The way to a saved jump host is known only from the saved hosts behind it. */
  async #canSaveHop({ hops }: AuthScope, index: number): Promise<boolean> {
    return !!hops.at(-1)?.hostId && (await this.canSave(hops[index]))
  }

  async authPrompt(round: Round, scope: AuthScope): Promise<Result<'auth.prompt'>> {
    if (round.prompts.length === 0 && !warpgateApproval(round)) return { answers: [] }
    if (!scope.interactive) return refuse(scope)
    const { hop: index, username } = round
    const isPassword = isPasswordPrompt(round)
    const earlierAsks = scope.passwordAsks.get(index) ?? 0
    if (isPassword) scope.passwordAsks.set(index, earlierAsks + 1)
    const isRetry = isPassword && earlierAsks > 0
    const isHost = !scope.unexpectedHops.has(index)
    const canSave = isPassword && isHost && (await this.#canSaveHop(scope, index))
    const login = isPassword && isHost && scope.built ? loginOf(scope.built, index) : undefined
    const known = login && this.#passwords.get(login)
    // Typed elsewhere since this connect began. Otherwise the hop has refused it already.
    if (known && earlierAsks === 0 && known !== scope.built?.spec.hops[index]!.auth.password)
      return { answers: [known] }
    const question = {
      ...round,
      canSave,
      jump: isJump(scope, index),
      ...(isRetry && { isRetry }),
      // A server may accept another method after these.
      attemptsLeft: isRetry && earlierAsks < MAX_PASSWORD_ATTEMPTS ? MAX_PASSWORD_ATTEMPTS - earlierAsks : undefined,
    }
    const answer = await this.#typed.ask(
      login,
      (signal) => this.#ports.prompts.request('auth', question, signal),
      (password) => ({ answers: [password] }),
    )
    if ('cancel' in answer) return answer

    const { answers, save = false } = answer
    const [password] = answers
    if (isPassword && isHost && password !== undefined)
      scope.pendingSaves.set(index, { username, password, save: save && canSave })
    // The one typed before is then no longer valid.
    else if (round.prompts.some(({ prompt }) => asksForPasswordChange(prompt))) scope.pendingSaves.delete(index)
    return { answers }
  }

  async passphrase(request: Params<'auth.passphrase'>, scope: AuthScope): Promise<Result<'auth.passphrase'>> {
    const { keyRef, hop, attempt } = request
    const question = {
      ...request,
      keyLabel: await keyLabelOf(this.#ports, keyRef),
      hopLabel: scope.hops[hop ?? -1]?.label,
      jump: isJump(scope, hop),
      canSkip: scope.built?.spec.hops[hop ?? -1]?.auth.keys?.some((key) => key.keyRef === keyRef && key.isUsual),
    }
    const cached = this.#passphrases.get(keyRef)
    if (cached !== undefined && attempt === 1 && !scope.passphraseInSpec.has(keyRef)) return { passphrase: cached }
    this.#passphrases.delete(keyRef)
    if (!scope.interactive) return refuse(scope)
    const answer = await this.#typed.ask(
      keyRef,
      (signal) => this.#ports.prompts.request('passphrase', question, signal),
      (passphrase) => ({ passphrase, remember: false }),
    )
    if ('cancel' in answer) return answer
    const { passphrase, remember } = answer
    if (remember) {
      this.#passphrases.set(keyRef, passphrase)
      this.#typed.give(keyRef, passphrase)
    }
    return { passphrase }
  }

  /** Asks before the hop is dialled. Null if the person enters none. */
  async promptUsername(connId: string, scope: AuthScope, index: number): Promise<string | null> {
    const built = scope.built!
    const hop = built.hops[index]!
    const route = unnamedRouteOf(built, index)
    const canSave = await this.#canSaveHop(scope, index)
    const known = this.#usernames.get(route)
    if (known) return known
    const question: PromptPayload<'auth'> = {
      connId,
      asksForUsername: true,
      hop: index,
      label: hop.label,
      kind: 'keyboard-interactive',
      name: 'Username',
      instruction: `Enter the username for ${hop.label}`,
      prompts: [{ prompt: 'Username:', echo: true }],
      canSave,
      jump: isJump(scope, index),
    }
    const answer = await this.#typed.ask(
      route,
      (signal) => this.#ports.prompts.request('auth', question, signal),
      (username) => ({ answers: [username] }),
    )
    if ('cancel' in answer) return null
    const username = answer.answers[0]?.trim()
    if (!username) return null
    if (answer.save && canSave) await this.saveOnHost(built, index, { username })
    this.#usernames.set(route, username)
    this.#typed.give(route, username)
    return username
  }

  /** Called as soon as a hop has accepted its login: the next one may ask a question that nobody answers for long. */
  remember({ built, pendingSaves }: AuthScope, hop: number): void {
    const typed = pendingSaves.get(hop)
    if (!typed || !built) return
    const login = loginOf(built, hop)
    this.#passwords.set(login, typed.password)
    this.#typed.give(login, typed.password)
  }

  /** Saves the passwords of the hops that accepted them. */
  async commitSaves({ pendingSaves, hops, built }: AuthScope, failedHop = hops.length): Promise<void> {
    const passed = [...pendingSaves].filter(([index, { save }]) => save && index < failedHop)
    pendingSaves.clear()
    for (const [index, { username, password }] of passed) {
      await this.#orReport(hops[index]!, () => this.#savePassword(built!, index, username, password))
    }
  }

  /** Saves into the host's own configuration. */
  saveOnHost(built: BuiltSpec, hop: number, login: { username: string } | { password: string }): Promise<void> {
    return this.#orReport(built.hops[hop]!, () => this.#writeToHost(built, hop, login))
  }

  /** The login itself has succeeded, whatever becomes of saving it. */
  async #orReport({ label }: HopMeta, save: () => Promise<void>): Promise<void> {
    try {
      await save()
    } catch (error) {
      logger.warn('saving credentials failed', { error: toErrorData(error) })
      this.#unsaved.emit(label)
    }
  }

  /**
   * Follows a host neither to another vault, where other people may read the login, nor to another machine, which would
   * get it at the next connect.
   */
  async #writeToHost(built: BuiltSpec, hop: number, login: { username: string } | { password: string }): Promise<void> {
    const { hostId } = built.hops[hop]!
    const isSaved =
      (await stillLeads(this.#ports, built.hops.at(-1)!.hostId, built, { hop })) &&
      (await this.#ports.writer.update(hostId ?? '', (host) =>
        host.type === 'host' ? { ...host, config: { ...host.config, ...login } } : undefined,
      ))
    if (!isSaved) throw internalError('NOT_FOUND', 'The host is no longer what was logged in to', { hostId })
  }

  /** Saves the password in the record that the hop's login comes from. */
  async #savePassword(built: BuiltSpec, hop: number, username: string, password: string): Promise<void> {
    const { writer, clock } = this.#ports
    const { hostId, resolved } = built.hops[hop]!
    const sources = [resolved.effectivePassword.source, resolved.effectiveUsername.source]
    for (const kind of ['identity', 'personal'] satisfies ValueSource['kind'][]) {
      const id = sources.find((source) => source.kind === kind)?.id
      if (id === undefined) continue
      const isLogin = ({ type }: Entity) => type === 'identity' || type === 'personal_credential'
      if (await writer.update(id, (login) => (isLogin(login) ? { ...login, password } : undefined))) return
    }
    if (!resolved.credentialsFromPersonal.value) return this.#writeToHost(built, hop, { password })
    // The shared host itself would never use it, and everybody who can read the host would see it.
    const vault = personalVault(await this.#ports.vaults())
    if (!vault || hostId === null) return
    const savedFor = await approvedPlace(this.#ports.meta, hostId)
    await writer.save({
      ...newRecord(vault.id, clock()),
      type: 'personal_credential',
      targetHostId: hostId,
      username,
      password,
      savedFor,
    })
  }
}

/** Whichever records lead there. A host that shares its address with another machine keeps its password for itself. */
function loginOf(built: BuiltSpec, index: number): string {
  const { hostId = '' } = splitKnownHost(built.spec.hops[index]!.hostKeyAlias ?? '')
  return hostId + routeOf(built, index)
}

/** The way to a host before it is known who logs in. Two records of one machine may be meant for two accounts. */
function unnamedRouteOf({ spec, hops }: BuiltSpec, index: number): string {
  const hop = spec.hops[index]!
  const unnamed = { ...hop, auth: { ...hop.auth, username: '' } }
  return `${hops[index]!.hostId} ${routeOf({ spec: { ...spec, hops: spec.hops.with(index, unnamed) } }, index)}`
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
