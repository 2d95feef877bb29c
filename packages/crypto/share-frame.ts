/*
 * Encrypts the messages of a shared session, and refuses those that are altered, repeated or out
 * of order. A sender owns an epoch and a counter; both go into the associated data with the
 * session and user ids, so a frame opens only in its own place. The receiver rebuilds that data
 * from the frame's visible fields and its own session id, and remembers the last number of each
 * stream. Bodies pass the same validation before sealing and after opening.
 */
import { z } from 'zod'
import { fromB64, fromB64U, toB64U, utf8 } from '#core-model/bytes'
import { assertLen, decodeJson, openContext, sealContext } from './envelope.ts'
import { CONTEXTS } from './labels.ts'
import { attempt, CryptoError, type CryptoProvider } from './provider.ts'
import { SHARE_KEY_BYTES } from './share-invite.ts'

/**
 * 16 bytes make 22 base64url characters without padding, which is within the 16 to 64 that
 * `EPOCH_RE` accepts.
 */
const SHARE_EPOCH_BYTES = 16
const EPOCH_RE = /^[A-Za-z0-9_-]{16,64}$/
const GRANT_RE = /^[A-Za-z0-9_-]{8,64}$/
const KINDS = ['output', 'input', 'resize', 'control'] as const

/** The fields in the associated data of a frame. */
export interface ShareFrameMeta {
  sessionId: string
  /** The sender's user id. */
  from: string
  epoch: string
  seq: number
}

/** A frame as it is sent through the relay, which cannot decrypt `data`. */
export interface ShareFrame {
  t: 'frame'
  seq: number
  from: string
  epoch: string
  data: string
}

/**
 * Whole numbers from 1 to 10000. The same message is given for each failure, so 0 and 80.5 are
 * reported alike.
 */
const size = (name: string) => z.int(`${name} is invalid`).min(1, `${name} is invalid`).max(10000, `${name} is invalid`)

/**
 * Messages are fragments that `badFrame` completes, as in "Share frame has an unknown kind".
 * Properties not listed here are dropped, not refused. `holder` is measured in UTF-16 units, so an
 * emoji counts as two.
 */
const Body = z
  .object(
    {
      kind: z.enum(KINDS, 'has an unknown kind'),
      bytes: z.string('bytes is not a string').refine(isBase64, 'bytes is not base64').optional(),
      cols: size('cols').optional(),
      rows: size('rows').optional(),
      grant: z.string('grant is invalid').regex(GRANT_RE, 'grant is invalid').optional(),
      holder: z
        .string('holder is invalid')
        .refine(({ length }) => length >= 1 && length <= 128, 'holder is invalid')
        .optional(),
      readOnly: z.boolean('readOnly is invalid').optional(),
      locked: z.boolean('locked is invalid').optional(),
    },
    'is not an object',
  )
  .refine(
    ({ kind, holder, grant }) => kind !== 'control' || (holder !== undefined && grant !== undefined),
    'control needs holder and grant',
  )
export type ShareFrameBody = z.infer<typeof Body>

/** Identifies a sender's stream of frames. A participant who joins again starts a new one. */
function createShareEpoch(provider: CryptoProvider): string {
  return toB64U(provider.randomBytes(SHARE_EPOCH_BYTES))
}

export function validatePlain(value: unknown): ShareFrameBody {
  const { data, error } = Body.safeParse(value)
  // Only the first problem is reported, so the order of the fields in `Body` decides which message
  // appears.
  if (error) throw badFrame(error.issues[0]?.message ?? 'is invalid')
  return data
}

function sealShareFrame(
  provider: CryptoProvider,
  shareKey: Uint8Array,
  meta: ShareFrameMeta,
  body: ShareFrameBody,
): string {
  assertSender(shareKey, meta)
  // What gets encrypted is the validated copy, so unknown properties of the caller's object are
  // not sent.
  const plaintext = utf8(JSON.stringify(validatePlain(body)))
  return toB64U(sealContext(provider, shareKey, frameContext(meta), plaintext))
}

function openShareFrame(
  provider: CryptoProvider,
  shareKey: Uint8Array,
  meta: ShareFrameMeta,
  data: string,
): ShareFrameBody {
  assertLen('shareKey', shareKey, SHARE_KEY_BYTES)
  assertSeq(meta.seq)
  const problem = metaProblem(meta)
  if (problem) throw badFrame(problem)
  const envelope = attempt(
    () => fromB64U(data),
    () => badFrame('data is not base64url'),
  )
  const plaintext = openContext(provider, shareKey, frameContext(meta), envelope)
  // Decryption shows that the sender had the share key, not that the body is well formed, so it is
  // validated again here.
  return validatePlain(
    attempt(
      () => decodeJson(plaintext),
      () => badFrame('plaintext is not valid JSON'),
    ),
  )
}

export class ShareFrameSender {
  readonly #provider: CryptoProvider
  readonly #shareKey: Uint8Array
  readonly #meta: ShareFrameMeta

  constructor(
    provider: CryptoProvider,
    shareKey: Uint8Array,
    sessionId: string,
    from: string,
    { startSeq = 0, epoch = createShareEpoch(provider) }: { startSeq?: number; epoch?: string } = {},
  ) {
    this.#provider = provider
    this.#shareKey = shareKey
    // `seq` in this object is the number of the next frame. `seal` changes it in place, although
    // the field itself is `readonly`.
    this.#meta = { sessionId, from, epoch, seq: startSeq }
    assertSender(shareKey, this.#meta)
  }

  get nextSeq(): number {
    return this.#meta.seq
  }

  seal(body: ShareFrameBody): ShareFrame {
    // Read before the increment, because the frame must carry the number it was sealed with.
    const { seq, from, epoch } = this.#meta
    const data = sealShareFrame(this.#provider, this.#shareKey, this.#meta, body)
    // Comes after sealing, so that a refused body uses up no number. A gap would make receivers
    // reject the frames that follow.
    this.#meta.seq++
    return { t: 'frame', seq, from, epoch, data }
  }
}

/** Accepts each sender's frames in strict order. The first one may have any number, because a guest may join late. */
export class ShareFrameReceiver {
  readonly #provider: CryptoProvider
  readonly #shareKey: Uint8Array
  readonly #sessionId: string
  /**
   * Last accepted number for each `from|epoch`. An entry is added for each new epoch and stays as
   * long as the receiver.
   */
  readonly #lastSeq = new Map<string, number>()

  constructor(provider: CryptoProvider, shareKey: Uint8Array, sessionId: string) {
    this.#provider = provider
    this.#shareKey = shareKey
    this.#sessionId = sessionId
  }

  open({ seq, from, epoch, data }: Omit<ShareFrame, 't'>): ShareFrameBody {
    assertSeq(seq)
    const stream = `${from}|${epoch}`
    const last = this.#lastSeq.get(stream)
    // With 7 as the last number, just 8 is accepted: 7 or lower counts as replayed, 9 or higher as
    // skipped. An unknown stream has no last number and may start anywhere.
    if (last !== undefined && seq !== last + 1)
      throw new CryptoError(
        'CRYPTO_REPLAY',
        `Share frame from ${from} ${seq <= last ? 'replayed or reordered' : 'skipped frames'}`,
        { from, epoch, expected: last + 1, got: seq },
      )
    const meta = { sessionId: this.#sessionId, from, epoch, seq }
    const body = openShareFrame(this.#provider, this.#shareKey, meta, data)
    // Must come after opening. If it were set earlier, a forged frame could advance the counter
    // and block the real one.
    this.#lastSeq.set(stream, seq)
    return body
  }
}

/**
 * Bad values on the sending side are the caller's mistake and throw a plain `Error`. For received
 * frames, `openShareFrame` reports the same `metaProblem` text as a `CryptoError`.
 */
function assertSender(shareKey: Uint8Array, meta: ShareFrameMeta): void {
  assertLen('shareKey', shareKey, SHARE_KEY_BYTES)
  assertSeq(meta.seq)
  const problem = metaProblem(meta)
  if (problem) throw new Error(problem)
}

function assertSeq(seq: number): void {
  if (!Number.isSafeInteger(seq) || seq < 0) throw new Error(`seq must be a non-negative integer, got ${seq}`)
}

/**
 * The parts are joined with `|` in `frameContext`. If an id could contain it, two different sets
 * of fields might give the same text.
 */
function metaProblem({ epoch, from, sessionId }: ShareFrameMeta): string | undefined {
  if (!EPOCH_RE.test(epoch)) return 'epoch must be 16-64 base64url characters'
  if (from === '' || from.includes('|')) return 'from must be a non-empty id without "|"'
  if (sessionId.includes('|')) return 'sessionId must not contain "|"'
  return undefined
}

const frameContext = ({ sessionId, from, epoch, seq }: ShareFrameMeta) =>
  [CONTEXTS.share, sessionId, from, epoch, seq].join('|')

/**
 * `fromB64` reports bad input by throwing; this turns it into the boolean that `refine` needs.
 */
function isBase64(text: string): boolean {
  try {
    fromB64(text)
    return true
  } catch {
    return false
  }
}

const badFrame = (reason: string) => new CryptoError('CRYPTO_DECRYPT_FAILED', `Share frame ${reason}`)
