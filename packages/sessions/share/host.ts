import { errorWithText } from '#core-model/error-text'
import { RELAY_MAX_GUESTS, type RelayMessage } from '#contract/api/relay'
import type { ShareParticipant } from '#contract/ipc/views/share'
import { fromB64, toB64, utf8 } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { HOUR_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import { type EffectivePolicy, effective } from '#core-model/policy/policy'
import { createDecoder, type TextStreamDecoder } from '#core-model/terminal/charsets'
import type { CryptoProvider } from '#crypto/provider'
import type { ShareFrame } from '#crypto/share-frame'
import { buildShareInviteUrl, createShareKey } from '#crypto/share-invite'
import type { RelayPort } from '#services/account/sync-ports'
import type { SessionHooks } from '../session/hooks.ts'
import type { Keyboard } from '../session/keyboard.ts'
import type { Session } from '../session/session.ts'
import { OutputFeed } from './output-feed.ts'
import { isSameUser, RelayLink, type ShareEnd } from './relay-link.ts'

/** A longer timer would fire immediately. */
const LONGEST_TIMER_MS = 2 ** 31 - 1
/** Each request by a guest is sent to every window, so repeated ones must be limited. */
const ASKS_EVERY_MS = 1000

const logger = createLogger('session-services:share-host')

interface Size {
  cols: number
  rows: number
}

export interface ShareHostOptions {
  /** The terminal session that is shared. */
  session: Pick<Session, 'id' | 'charset' | 'size' | 'resize'> & {
    keyboard: Pick<Keyboard, 'write'>
    hooks: Pick<SessionHooks, 'output' | 'nextShell' | 'resize' | 'closed' | 'removed'>
  }
  user: { userId: string; serverUrl: string }
  crypto: CryptoProvider
  relay: RelayPort
  /** The combined policy of all teams whose data the session uses. */
  policy: EffectivePolicy
  expiresAt: number
  readOnly: boolean
  clock?: () => number
  events: ShareHostEvents
}
export interface ShareHostEvents {
  /** The participants, waiting guests, controller or size have changed. */
  onChange(): void
  onControlRequest(userId: string): void
  /** Called once. */
  onEnded(end: ShareEnd): void
}

/** The host's side of a shared session. It alone decides who can see the terminal and who can type into it. */
export class ShareHostSession {
  readonly isReadOnly: boolean
  readonly #options: ShareHostOptions
  readonly #shareSessionId = newId()
  readonly #shareKey: Uint8Array
  readonly #link: RelayLink
  readonly #feed: OutputFeed
  readonly #participants = new Map<string, ShareParticipant>()
  readonly #waiting = new Map<string, ShareParticipant>()
  /**
   * Admitted people who are connected, including the host's other devices. If there are none, no output is encrypted.
   */
  readonly #viewers = new Set<string>()
  /** When each guest last asked for control. */
  readonly #askedAt = new Map<string, number>()
  /** User ids in lower case. Never shrinks: an admitted guest may return. */
  readonly #admitted: Set<string>
  #controller: string
  #isLocked = false
  /** Identifies the current grant of control. Input that was typed under an earlier one is ignored. */
  #grant = newId()
  /** Decodes the controller's input, in which a character may be split between two frames. */
  #typed = new TextDecoder()
  #output: { charset: string; decoder: TextStreamDecoder } | undefined
  /** Set while the terminal has a guest's size: that size, and the one of the host's own pane. */
  #sizes: { guest: Size; own: Size } | undefined
  #subscriptions: (() => void)[] = []
  #timer: NodeJS.Timeout | undefined

  constructor(options: ShareHostOptions) {
    const { crypto, user, policy } = options
    this.#options = options
    this.#shareKey = createShareKey(crypto)
    const keys = { shareSessionId: this.#shareSessionId, shareKey: this.#shareKey, userId: user.userId }
    this.#link = new RelayLink(crypto, keys, logger)
    this.#feed = new OutputFeed(
      (bytes) => this.#link.sendFrame({ kind: 'output', bytes: toB64(bytes) }),
      () => this.#link.unsent,
    )
    this.#admitted = new Set([user.userId.toLowerCase()])
    this.#controller = user.userId
    this.isReadOnly = options.readOnly || effective(policy, 'share.mode')?.value === 'readOnly'
  }

  /** Returns the invite link. */
  async start(): Promise<string> {
    const { session, relay, expiresAt, user } = this.#options
    const { hooks } = session
    this.#assertAllowed(this.#options.policy)
    // The session may end while the relay is being reached. If it had already ended, only `removed` is called.
    const end = () => this.end()
    this.#subscriptions.push(hooks.closed.on(end), hooks.removed.on(end))
    try {
      const opening = relay.openRelay(this.#shareSessionId, { expiresAt, readOnly: this.isReadOnly })
      await this.#link.connect(opening, 'ENDED', {
        onMessage: (message) => this.#onMessage(message),
        onClosed: (end) => this.#finish(end),
      })
    } catch (error) {
      this.#unsubscribe()
      throw error
    }
    this.#subscriptions.push(
      hooks.output.on((bytes) => this.#viewers.size > 0 && this.#feed.push(this.#toUtf8(bytes))),
      hooks.nextShell.on((reset) => {
        this.#output = undefined
        if (this.#viewers.size > 0) this.#feed.push(utf8(reset))
      }),
      hooks.resize.on((cols, rows) => this.#onResized({ cols, rows })),
    )
    this.#armExpiry()
    logger.info('share session started', { sessionId: session.id })
    return buildShareInviteUrl(user.serverUrl, this.#shareSessionId, this.#shareKey, user.userId)
  }

  get participants(): ShareParticipant[] {
    return [...this.#participants.values()]
  }

  get waiting(): ShareParticipant[] {
    return [...this.#waiting.values()]
  }

  get controller(): string {
    return this.#controller
  }

  get hasControl(): boolean {
    return this.#isHost(this.#controller)
  }

  /** The terminal's size, if it is set by a guest's pane. */
  get guestSize(): Size | undefined {
    return this.#sizes?.guest
  }

  grantControl(userId: string): void {
    const isHost = this.#isHost(userId)
    if (!isHost && !this.#participants.has(userId)) return logger.warn('not granting control to a non-participant')
    if (!isHost && this.isReadOnly) return logger.warn('not granting control in a read-only share')
    this.#setController(userId)
    this.#link.say({ t: 'control-grant', userId })
  }

  takeControl(): void {
    this.grantControl(this.#options.user.userId)
  }

  /**
   * Nobody types in a terminal while its owner can neither see nor stop it. Guests go on watching, and can ask for control
   * again.
   */
  setLocked(isLocked: boolean): void {
    this.#isLocked = isLocked
    if (this.hasControl) this.#sendControl()
    else this.takeControl()
  }

  admit(userId: string): void {
    if (!this.#waiting.delete(userId)) return
    this.#admitted.add(userId.toLowerCase())
    this.#link.say({ t: 'admit', userId })
    this.#options.events.onChange()
  }

  /** The guest may ask again. */
  deny(userId: string): void {
    if (!this.#waiting.delete(userId)) return
    this.#link.say({ t: 'deny', userId })
    this.#options.events.onChange()
  }

  /** Ends the shared session for everyone. */
  end(end: ShareEnd = 'ended'): void {
    if (this.#link.isClosed) return
    this.#feed.flush()
    this.#link.say({ t: 'end' })
    this.#link.close('ENDED')
    this.#finish(end)
  }

  /** Ends the share if it could not be started under this policy. */
  follow(policy: EffectivePolicy): void {
    const isReadOnlyNow = effective(policy, 'share.mode')?.value === 'readOnly'
    try {
      this.#assertAllowed(policy)
      if (this.isReadOnly || !isReadOnlyNow) return
    } catch (error) {
      logger.info('a policy ends a share', { error })
    }
    this.end()
  }

  #assertAllowed(policy: EffectivePolicy): void {
    const { expiresAt } = this.#options
    const left = expiresAt - this.#now()
    if (left <= 0) throw internalError('VALIDATION', 'The invite must end in the future')
    if (effective(policy, 'share.mode')?.value === 'off') throw errorWithText('POLICY_LOCKED_share')
    const maxHours = effective(policy, 'share.maxHours')?.value
    if (typeof maxHours === 'number' && left > maxHours * HOUR_MS)
      throw errorWithText('POLICY_LOCKED_shareHours', { hours: maxHours })
  }

  #onMessage(message: RelayMessage): void {
    const { events, user } = this.#options
    switch (message.t) {
      case 'frame':
        return this.#onFrame(message)
      case 'join':
        return this.#onJoined(message)
      case 'admit-request':
        if (this.#admitted.has(message.userId.toLowerCase()))
          return this.#link.say({ t: 'admit', userId: message.userId })
        // Each goes to every window, with all others.
        if (this.#waiting.size >= RELAY_MAX_GUESTS) return
        this.#waiting.set(message.userId, personOf(message))
        return events.onChange()
      case 'leave':
        this.#viewers.delete(message.userId)
        this.#participants.delete(message.userId)
        this.#waiting.delete(message.userId)
        if (this.#isHolder(message.userId)) this.#setController(user.userId)
        else events.onChange()
        return
      case 'control-release':
        if (this.#isHolder(message.userId)) this.#setController(user.userId)
        return
      case 'control-request':
        return this.#onControlRequest(message.userId)
      case 'end':
        return this.end()
      default:
    }
  }

  #onJoined(message: Extract<RelayMessage, { t: 'join' }>): void {
    const { userId } = message
    if (!this.#admitted.has(userId.toLowerCase()))
      return logger.warn('ignoring a relay join for a guest this host did not admit')
    this.#viewers.add(userId)
    this.#sendControl()
    this.#sendSize(this.#options.session.size)
    if (this.#isHost(userId)) return
    this.#participants.set(userId, personOf(message))
    this.#options.events.onChange()
  }

  #onControlRequest(userId: string): void {
    const now = this.#now()
    const isAgain = Math.abs(now - (this.#askedAt.get(userId) ?? -Infinity)) < ASKS_EVERY_MS
    if (this.isReadOnly || isAgain || !this.#participants.has(userId)) return
    this.#askedAt.set(userId, now)
    this.#options.events.onControlRequest(userId)
  }

  /**
   * Every guest has the key and knows the current grant, and can name the host as the sender. So while the host has
   * control, no input from the relay is typed.
   */
  #onFrame(frame: ShareFrame): void {
    if (!this.#isHolder(frame.from)) return
    const body = this.#link.open(frame)
    if (!body) return
    if (body.grant !== this.#grant) return logger.warn('dropping input typed under a grant that is not the current one')
    if (body.kind === 'input' && body.bytes !== undefined) {
      // Decoded to text, because the session encodes it in its host's charset.
      const text = this.#typed.decode(fromB64(body.bytes), { stream: true })
      this.#options.session.keyboard.write(text)
    } else if (body.kind === 'resize' && body.cols !== undefined && body.rows !== undefined) {
      this.#takeGuestSize({ cols: body.cols, rows: body.rows })
    }
  }

  #takeGuestSize(guest: Size): void {
    this.#sizes = { guest, own: this.#sizes?.own ?? this.#options.session.size }
    this.#resize(guest)
    this.#options.events.onChange()
  }

  #onResized(size: Size): void {
    if (this.#sizes && !isSameSize(size, this.#sizes.guest)) {
      // The host's own pane was resized. Its size is restored later.
      this.#sizes = { ...this.#sizes, own: size }
      return this.#resize(this.#sizes.guest)
    }
    this.#sendSize(size)
  }

  #setController(userId: string): void {
    this.#controller = userId
    this.#grant = newId()
    this.#typed = new TextDecoder()
    // Frames that a guest sent before learning that it had lost control were never decrypted, so their numbers are
    // skipped.
    this.#link.resetSequence()
    this.#sendControl()
    if (this.hasControl) this.#restoreSize()
    this.#options.events.onChange()
  }

  #restoreSize(): void {
    const own = this.#sizes?.own
    this.#sizes = undefined
    if (own) this.#resize(own)
  }

  #resize({ cols, rows }: Size): void {
    // Rejects if the stream has just ended. The next one opens with this size.
    this.#options.session.resize(cols, rows).catch(() => {})
  }

  #sendControl(): void {
    const { isReadOnly: readOnly } = this
    const control = { holder: this.#controller, grant: this.#grant, readOnly, locked: this.#isLocked }
    this.#link.sendFrame({ kind: 'control', ...control })
  }

  #sendSize({ cols, rows }: Size): void {
    // Earlier output belongs to the previous size.
    this.#feed.flush()
    this.#link.sendFrame({ kind: 'resize', cols, rows })
  }

  /** Guests always receive UTF-8. The session's charset may change with a reconnect. */
  #toUtf8(bytes: Uint8Array): Uint8Array {
    const { charset } = this.#options.session
    if (charset === 'UTF-8') return bytes
    if (this.#output?.charset !== charset) this.#output = { charset, decoder: createDecoder(charset) }
    return utf8(this.#output.decoder.write(bytes))
  }

  #armExpiry(): void {
    const left = this.#options.expiresAt - this.#now()
    if (left <= 0) return this.end('expired')
    this.#timer = setTimeout(() => this.#armExpiry(), Math.min(left, LONGEST_TIMER_MS)).unref()
  }

  #finish(end: ShareEnd): void {
    this.#unsubscribe()
    this.#restoreSize()
    this.#options.events.onEnded(end)
  }

  #unsubscribe(): void {
    clearTimeout(this.#timer)
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe()
  }

  /** Whether this guest has control. No guest has it while the host does. */
  #isHolder(userId: string): boolean {
    return !this.hasControl && isSameUser(userId, this.#controller)
  }

  #isHost(userId: string): boolean {
    return isSameUser(userId, this.#options.user.userId)
  }

  #now(): number {
    return (this.#options.clock ?? Date.now)()
  }
}

const personOf = ({ userId, name, email }: ShareParticipant): ShareParticipant => ({ userId, name, email })

const isSameSize = (a: Size, b: Size): boolean => a.cols === b.cols && a.rows === b.rows
