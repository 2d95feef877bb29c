import { RELAY_MAX_GUESTS, type RelayMessage } from '#contract/api/relay'
import type { ShareParticipant } from '#contract/ipc/views/share'
import { fromB64, toB64, utf8 } from '#core-model/bytes'
import { createLogger } from '#core-model/logger'
import type { CryptoProvider } from '#crypto/provider'
import type { ShareFrame } from '#crypto/share-frame'
import { parseShareInviteUrl } from '#crypto/share-invite'
import type { RelayPort } from '#services/account/sync-ports'
import { isSameUser, RelayLink, type ShareEnd } from './relay-link.ts'

const logger = createLogger('session-services:share-guest')

/** The controller until the host has named one. */
const NOBODY = ''

export interface ShareGuestOptions {
  inviteUrl: string
  userId: string
  crypto: CryptoProvider
  relay: RelayPort
  events: {
    onOutput(bytes: Uint8Array): void
    /** The participants, the controller or the terminal's size has changed. */
    onChange(): void
    /** Not called after `leave`. */
    onEnded(end: ShareEnd): void
  }
}

/** A guest's side of a shared session. Trusts only the host named in the invite. */
export class ShareGuestSession {
  readonly #options: ShareGuestOptions
  readonly #shareSessionId: string
  readonly #hostUserId: string
  readonly #link: RelayLink
  /** Whether the host only lets people watch. Older versions do not say so. */
  isReadOnly = false
  /** Whether the host has locked the application, and so nobody can type. */
  isHostLocked = false
  readonly #people = new Map<string, ShareParticipant>()
  #controller = NOBODY
  #grant: string | undefined
  #size: { cols: number; rows: number } | undefined

  /** Throws if the invite link is invalid. */
  constructor(options: ShareGuestOptions) {
    const { sessionId: shareSessionId, shareKey, hostUserId } = parseShareInviteUrl(options.inviteUrl)
    this.#options = options
    this.#shareSessionId = shareSessionId
    this.#hostUserId = hostUserId
    this.#link = new RelayLink(options.crypto, { shareSessionId, shareKey, userId: options.userId }, logger)
  }

  /** Joins the session. The relay then keeps the guest waiting until the host admits them. */
  join(): Promise<void> {
    return this.#link.connect(this.#options.relay.openRelay(this.#shareSessionId), 'left', {
      onMessage: (message) => this.#onMessage(message),
      onClosed: (end) => this.#options.events.onEnded(end),
    })
  }

  /** Includes the host. */
  get participants(): ShareParticipant[] {
    return [...this.#people.values()].filter(({ userId }) => !this.#isSelf(userId))
  }

  get controller(): string {
    return this.#controller
  }

  /** Never true on another device of the host, who types in the terminal itself. */
  get hasControl(): boolean {
    return this.#isSelf(this.#controller) && !this.#isSelf(this.#hostUserId)
  }

  get size(): { cols: number; rows: number } | undefined {
    return this.#size
  }

  requestControl(): void {
    this.#link.say({ t: 'control-request', userId: this.#options.userId })
  }

  releaseControl(): void {
    if (!this.hasControl) return
    this.#link.say({ t: 'control-release', userId: this.#options.userId })
    this.#setController(NOBODY)
  }

  /** Returns whether the text was sent. */
  write(text: string): boolean {
    if (!this.hasControl) return false
    this.#link.sendFrame({ kind: 'input', bytes: toB64(utf8(text)), grant: this.#grant })
    return true
  }

  resize(cols: number, rows: number): boolean {
    if (!this.hasControl) return false
    this.#link.sendFrame({ kind: 'resize', cols, rows, grant: this.#grant })
    return true
  }

  leave(): void {
    this.#link.close('left')
  }

  #onMessage(message: RelayMessage): void {
    switch (message.t) {
      case 'frame':
        return this.#onFrame(message)
      case 'join':
        // The host is one of them.
        if (this.#people.size > RELAY_MAX_GUESTS) return
        this.#people.set(message.userId, { userId: message.userId, name: message.name })
        return this.#options.events.onChange()
      case 'leave':
        this.#people.delete(message.userId)
        return this.#options.events.onChange()
      case 'control-release':
        if (this.#isSelf(message.userId) || isSameUser(message.userId, this.#controller)) this.#setController(NOBODY)
        return
      case 'end':
        this.leave()
        return this.#options.events.onEnded('ended')
      default:
    }
  }

  #onFrame(frame: ShareFrame): void {
    if (!isSameUser(frame.from, this.#hostUserId)) return
    const { kind, bytes, holder, grant, readOnly = false, locked = false, cols, rows } = this.#link.open(frame) ?? {}
    if (kind === 'output' && bytes !== undefined) this.#options.events.onOutput(fromB64(bytes))
    else if (kind === 'control' && holder !== undefined) {
      this.#grant = grant
      this.isReadOnly = readOnly
      this.isHostLocked = locked
      this.#setController(holder)
    } else if (kind === 'resize' && cols !== undefined && rows !== undefined) {
      this.#size = { cols, rows }
      this.#options.events.onChange()
    }
  }

  #setController(userId: string): void {
    this.#controller = userId
    this.#options.events.onChange()
  }

  #isSelf(userId: string): boolean {
    return isSameUser(userId, this.#options.userId)
  }
}
