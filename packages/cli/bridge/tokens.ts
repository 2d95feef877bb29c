import { createHash, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto'
import { isAbsolute } from 'node:path'
import { z } from 'zod'
import { CliScopeView, CliTokenView } from '#contract/ipc/views/cli'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import { MAX_TOKEN_NAME, TOKEN_PREFIX } from '#core-model/settings/cli-tokens'
import { MINUTE_MS } from '#core-model/expiry'
import { TaskQueue } from '#core-model/task-queue'
import { hasUnsafeChars } from '#core-model/text/unsafe-text'
import { BOOT_ID, elapsedMs } from '#services/device/clock'
import { sortScopes, validScopes } from './scopes.ts'

export const CLI_TOKENS_META_KEY = 'cli.tokens'

/** Includes expired tokens, which remain on the list until they are revoked. */
const MAX_TOKENS = 50
const MIN_TOKEN_TTL_MS = 3_600_000
const MAX_TOKEN_TTL_MS = 366 * 86_400_000
/** Longer texts are not looked up. */
const MAX_TOKEN_LENGTH = 256
const MAX_FOLDER_LENGTH = 4096

/** The token itself is shown once and not stored. */
const CliTokenRecord = CliTokenView.omit({ expired: true }).extend({
  scopes: z.array(CliScopeView).min(1).transform(sortScopes),
  folder: z.string().nullable().catch(null),
  hash: z.string().regex(/^sha256:[0-9a-f]{64}$/),
  /** When it was created, by a clock that nobody can set: `elapsedMs` since that start of the computer. */
  made: z.object({ bootId: z.string(), elapsed: z.number() }).optional().catch(undefined),
})
type CliTokenRecord = z.infer<typeof CliTokenRecord>

export interface TokenPersistence {
  load(): Promise<unknown>
  save(records: CliTokenRecord[]): Promise<void>
}

export interface NewToken {
  name: string
  scopes: readonly string[]
  ttlMs: number
  folder?: string | null
}

export type TokenCheck = { ok: true; token: CliTokenView } | { ok: false; reason: 'unknown' | 'expired' }

/**
 * The tokens of one profile. The list is read for every request, so that a revocation takes effect immediately. It is
 * saved as a whole, so changes run one after the other.
 */
export class CliTokenStore {
  readonly #persistence: TokenPersistence
  readonly #clock: () => number
  readonly #turns = new TaskQueue()

  constructor(persistence: TokenPersistence, clock: () => number = Date.now) {
    this.#persistence = persistence
    this.#clock = clock
  }

  create({ name: given, scopes: asked, ttlMs, folder }: NewToken): Promise<{ token: string; view: CliTokenView }> {
    return this.#turns.run(async () => {
      const name = validName(given)
      const scopes = validScopes(asked)
      if (!Number.isInteger(ttlMs) || ttlMs < MIN_TOKEN_TTL_MS || ttlMs > MAX_TOKEN_TTL_MS)
        throw internalError('VALIDATION', 'A token lasts between an hour and a year')
      const ownFolder = scopes.includes('sftp') ? validFolder(folder) : null
      const records = await this.#load()
      if (records.length >= MAX_TOKENS) throw errorWithText('VALIDATION_tokens', { max: MAX_TOKENS })

      const token = TOKEN_PREFIX + randomBytes(32).toString('base64url')
      const createdAt = this.#clock()
      const record = {
        id: randomUUID(),
        name,
        scopes,
        createdAt,
        expiresAt: createdAt + ttlMs,
        lastUsedAt: null,
        folder: ownFolder,
        hash: hashToken(token),
        made: { bootId: BOOT_ID, elapsed: elapsedMs() },
      }
      await this.#persistence.save([...records, record])
      return { token, view: this.#view(record) }
    })
  }

  list(): Promise<CliTokenView[]> {
    return this.#turns.run(async () => (await this.#load()).map((record) => this.#view(record)))
  }

  revoke(id: string): Promise<void> {
    return this.#turns.run(async () => {
      const records = await this.#load()
      const kept = records.filter((record) => record.id !== id)
      if (kept.length === records.length) throw internalError('VALIDATION', 'There is no such token')
      await this.#persistence.save(kept)
    })
  }

  verify(token: unknown): Promise<TokenCheck> {
    return this.#turns.run(async () => {
      if (typeof token !== 'string' || token.length > MAX_TOKEN_LENGTH || !token.startsWith(TOKEN_PREFIX))
        return { ok: false, reason: 'unknown' }
      const hash = Buffer.from(hashToken(token))
      const records = await this.#load()
      const record = records.find((known) => timingSafeEqual(Buffer.from(known.hash), hash))
      if (!record) return { ok: false, reason: 'unknown' }
      const now = this.#clock()
      if (now >= record.expiresAt) return { ok: false, reason: 'expired' }
      record.lastUsedAt = now
      await this.#persistence.save(records)
      return { ok: true, token: this.#view(record) }
    })
  }

  /** To be called at the end: after a restart of the computer, nobody can tell whether its clock was wrong before. */
  saveDates(): Promise<void> {
    return this.#turns.run(async () => {
      const records = await this.#load()
      if (records.some(({ made }) => made?.bootId === BOOT_ID)) await this.#persistence.save(records)
    })
  }

  async #load(): Promise<CliTokenRecord[]> {
    const stored = await this.#persistence.load()
    // Damaged records are skipped, and removed by the next save.
    const records = Array.isArray(stored) ? stored.flatMap((one) => CliTokenRecord.safeParse(one).data ?? []) : []
    return records.map((record) => this.#redate(record))
  }

  /** If the clock was set since a token was created, its dates move too, and it lasts as long as the person chose. */
  #redate(record: CliTokenRecord): CliTokenRecord {
    if (record.made?.bootId !== BOOT_ID) return record
    const shift = Math.round(this.#clock() - (elapsedMs() - record.made.elapsed) - record.createdAt)
    // Clocks never agree exactly.
    if (Math.abs(shift) < MINUTE_MS) return record
    return { ...record, createdAt: record.createdAt + shift, expiresAt: record.expiresAt + shift }
  }

  #view({ id, name, scopes, createdAt, expiresAt, lastUsedAt, folder }: CliTokenRecord): CliTokenView {
    const expired = this.#clock() >= expiresAt
    return { id, name, scopes: [...scopes], createdAt, expiresAt, lastUsedAt, folder, expired }
  }
}

function hashToken(token: string): string {
  return `sha256:${createHash('sha256').update(token, 'utf8').digest('hex')}`
}

function validName(given: unknown): string {
  const name = typeof given === 'string' ? given.trim() : ''
  if (name === '') throw internalError('VALIDATION', 'Give the token a name')
  if (name.length > MAX_TOKEN_NAME)
    throw internalError('VALIDATION', `A token's name is at most ${MAX_TOKEN_NAME} characters`)
  if (hasUnsafeChars(name)) throw internalError('VALIDATION', "A token's name cannot have control characters")
  return name
}

function validFolder(folder: unknown): string {
  const isSound =
    typeof folder === 'string' && isAbsolute(folder) && folder.length <= MAX_FOLDER_LENGTH && !hasUnsafeChars(folder)
  if (!isSound) throw internalError('VALIDATION', 'A token that copies files needs its folder: an absolute path')
  return folder
}
