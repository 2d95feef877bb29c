import { RELAY_CLOSE, RelayMessage } from '#contract/api/relay'
import { VelmarchError } from '#core-model/errors'
import type { Logger } from '#core-model/logger'
import type { CryptoProvider } from '#crypto/provider'
import { type ShareFrame, type ShareFrameBody, ShareFrameReceiver, ShareFrameSender } from '#crypto/share-frame'
import type { RelaySocket } from '#services/sync-ports'

export interface ShareKeys {
  shareSessionId: string
  shareKey: Uint8Array
  /** Of whoever is at this end. */
  userId: string
}

/** More than any screen shows. The terminal at this end freezes its window for seconds when it takes a huge size. */
const LARGEST = { cols: 2000, rows: 1000 }

interface RelayEvents {
  onMessage(message: RelayMessage): void
  /** Closed by the relay, and not from here. */
  onClosed(isExpired: boolean): void
}

/** One end of a shared session: what it says and hears on the relay, and the sealing of what the relay may not read. */
export class RelayLink {
  readonly #crypto: CryptoProvider
  readonly #keys: ShareKeys
  readonly #logger: Logger
  readonly #sender: ShareFrameSender
  #receiver!: ShareFrameReceiver
  #socket: RelaySocket | undefined
  #isClosed = false

  constructor(crypto: CryptoProvider, keys: ShareKeys, logger: Logger) {
    this.#crypto = crypto
    this.#keys = keys
    this.#logger = logger
    this.#sender = new ShareFrameSender(crypto, keys.shareKey, keys.shareSessionId, keys.userId)
    this.startAfresh()
  }

  /** Fails when it was closed meanwhile. */
  async connect(opening: Promise<RelaySocket>, closeReason: string, events: RelayEvents): Promise<void> {
    const socket = await opening
    if (this.#isClosed) socket.close(RELAY_CLOSE.ended, closeReason)
    this.#socket = socket
    socket.listen({
      onMessage: (text) => {
        const message = this.#isClosed ? undefined : parseRelayMessage(text)
        if (message) events.onMessage(message)
      },
      onClose: (code) => {
        if (this.#isClosed) return
        this.#isClosed = true
        events.onClosed(code === RELAY_CLOSE.expired)
      },
    })
    if (this.#isClosed) throw new VelmarchError('CANCELLED', 'The share was stopped while it was starting')
  }

  get isClosed(): boolean {
    return this.#isClosed
  }

  get unsent(): number {
    return this.#socket?.unsent ?? 0
  }

  say(message: RelayMessage): void {
    try {
      this.#socket?.send(JSON.stringify(message))
    } catch (error) {
      this.#logger.warn('send failed', { error })
    }
  }

  /** A frame that was sealed must be sent: the other end refuses all that follow a missing one. */
  sayFrame(body: ShareFrameBody): void {
    if (this.#socket) this.say(this.#sender.seal(body))
  }

  /** Nothing for a frame that is broken, foreign or out of turn. */
  open(frame: ShareFrame): ShareFrameBody | undefined {
    try {
      const { cols, rows, ...body } = this.#receiver.open(frame)
      return {
        ...body,
        ...(cols !== undefined && { cols: Math.min(cols, LARGEST.cols) }),
        ...(rows !== undefined && { rows: Math.min(rows, LARGEST.rows) }),
      }
    } catch (error) {
      this.#logger.warn('dropping a frame that failed to decrypt or was replayed', { error })
      return undefined
    }
  }

  /** Takes each sender's next frame whatever its number: some of theirs may have been left unopened. */
  startAfresh(): void {
    const { shareKey, shareSessionId } = this.#keys
    this.#receiver = new ShareFrameReceiver(this.#crypto, shareKey, shareSessionId)
  }

  close(reason: string): void {
    this.#isClosed = true
    this.#socket?.close(RELAY_CLOSE.ended, reason)
  }
}

/** The server spells ids as they were given, an invite link in lower case. */
export const isSameUser = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase()

/** Nothing for what is no message, or one of a later version. */
function parseRelayMessage(text: string): RelayMessage | undefined {
  try {
    return RelayMessage.safeParse(JSON.parse(text)).data
  } catch {
    return undefined
  }
}
