import { RELAY_CLOSE, RelayMessage } from '#contract/api/relay'
import { internalError } from '#core-model/errors'
import type { Logger } from '#core-model/logger'
import { readForeignMessage } from '#core-model/foreign-json'
import type { CryptoProvider } from '#crypto/provider'
import { type ShareFrame, type ShareFrameBody, ShareFrameReceiver, ShareFrameSender } from '#crypto/share-frame'
import type { RelaySocket } from '#services/account/sync-ports'

export interface ShareKeys {
  shareSessionId: string
  shareKey: Uint8Array
  /** The user at this end. */
  userId: string
}

/** Larger than any screen. A huge terminal size would freeze this end's window for seconds. */
const LARGEST = { cols: 2000, rows: 1000 }

/** Why a shared session is over: somebody has ended it, its time was up, or the connection to the relay broke. */
export type ShareEnd = 'ended' | 'expired' | 'lost'

interface RelayEvents {
  onMessage(message: RelayMessage): void
  /** Called if the relay closes the connection, not if this end does. */
  onClosed(end: ShareEnd): void
}

/** One end of a shared session: exchanges messages with the relay, and encrypts what the relay may not read. */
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
    this.resetSequence()
  }

  /** Rejects if the link was closed meanwhile. */
  async connect(opening: Promise<RelaySocket>, closeReason: string, events: RelayEvents): Promise<void> {
    const socket = await opening
    if (this.#isClosed) socket.close(RELAY_CLOSE.ended, closeReason)
    this.#socket = socket
    socket.listen({
      onMessage: (text) => {
        const message = this.#isClosed ? undefined : readForeignMessage(RelayMessage, text)
        if (message) events.onMessage(message)
      },
      onClose: (code) => {
        if (this.#isClosed) return
        this.#isClosed = true
        events.onClosed(endOf(code))
      },
    })
    if (this.#isClosed) throw internalError('CANCELLED', 'The share was stopped while it was starting')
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

  /** Every encrypted frame must be sent: the other end refuses all frames after a missing one. */
  sendFrame(body: ShareFrameBody): void {
    if (this.#socket) this.say(this.#sender.seal(body))
  }

  /** Undefined if the frame is damaged, from another share, or out of order. */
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

  /** Accepts the next frame of each sender whatever its number, because earlier ones may have been skipped. */
  resetSequence(): void {
    const { shareKey, shareSessionId } = this.#keys
    this.#receiver = new ShareFrameReceiver(this.#crypto, shareKey, shareSessionId)
  }

  close(reason: string): void {
    this.#isClosed = true
    this.#socket?.close(RELAY_CLOSE.ended, reason)
  }
}

function endOf(code: number): ShareEnd {
  if (code === RELAY_CLOSE.expired) return 'expired'
  return code === RELAY_CLOSE.ended || code === RELAY_CLOSE.refused ? 'ended' : 'lost'
}

/** The server preserves the case of ids, but invite links are in lower case. */
export const isSameUser = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase()
