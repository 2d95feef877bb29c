import { Emitter } from '#core-model/emitter'
import { messageOf } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import {
  NOTIFICATION_BODY_MAX,
  NOTIFICATION_KINDS,
  NOTIFICATION_TITLE_MAX,
  type NotificationKind,
  type NotificationSeverity,
} from '#core-model/notifications/notification-kinds'
import {
  NOTIFICATION_HISTORY_DAYS,
  NOTIFICATION_HISTORY_MAX,
  type NotificationAction,
  NotificationRecord,
  NotificationSource,
} from '#core-model/notifications/notifications'
import { type NotificationText, sanitizeNotificationText } from '#core-model/notifications/notify-text'
import type { SessionDeps } from '../connect/ports.ts'
import { type Rate, RateLimits } from './rate-limits.ts'

const NOTIFICATION_HISTORY_KEY = 'notifications.history'
const DAY_MS = 86_400_000
const DEDUPE_MS = 60_000
const COALESCE_MS = 10_000

const logger = createLogger('session-services:notifications')

export interface StoreInput {
  kind: NotificationKind
  /** Returns the text for this number of events. Called only if the event is recorded. */
  text: (count: number) => NotificationText
  read?: boolean
  /** How long the body may be, in place of the usual length. */
  bodyMax?: number
  /** Overrides the severity of the kind. */
  severity?: NotificationSeverity | undefined
  source?: NotificationSource | undefined
  actions?: readonly NotificationAction[] | undefined
  sticky?: boolean | undefined
  /** If the event is repeated within this time and the record is unread, the record is renewed. */
  dedupeKey?: string | undefined
  dedupeMs?: number | undefined
  /** Like `dedupeKey`, but the record counts the events. */
  coalesceKey?: string | undefined
  rate?: Rate | undefined
}

export type AddResult =
  | { outcome: 'added' | 'deduped' | 'coalesced'; record: NotificationRecord }
  | { outcome: 'limited'; record: null }

/**
 * For each key, the record that later events are merged into, and the time of the last event by `performance.now`. A
 * resolved one has been read by nobody.
 */
type Folds = Map<string, { id: string; at: number; isResolved: boolean }>

/** The notifications of the last weeks on this device. Records are immutable: changes replace them. */
export class NotificationStore {
  /** Resolves when the stored history has been read. Never rejects. */
  readonly ready: Promise<void>
  readonly #meta: SessionDeps['meta']
  readonly #clock: () => number
  readonly #settledTime: () => Promise<number>
  readonly #changes = new Emitter(logger.warn, 'notification listener threw')
  readonly #rates = new RateLimits()
  readonly #repeats: Folds = new Map()
  readonly #series: Folds = new Map()
  /** Newest first. */
  #records: readonly NotificationRecord[] = []
  #limited = 0
  #isSaved = true
  #saving: Promise<void> | undefined
  #isOver = false

  constructor(meta: SessionDeps['meta'], clock: () => number, settledTime: () => Promise<number>) {
    this.#meta = meta
    this.#clock = clock
    this.#settledTime = settledTime
    this.ready = this.#load()
  }

  list(): readonly NotificationRecord[] {
    return this.#records
  }

  get(id: string): NotificationRecord | undefined {
    return this.#records.find((record) => record.id === id)
  }

  onChange(listener: () => void): () => void {
    return this.#changes.on(listener)
  }

  add(input: StoreInput): AddResult {
    const now = performance.now()
    const { kind, dedupeKey, dedupeMs = DEDUPE_MS, coalesceKey } = input
    const repeated = this.#fold(this.#repeats, dedupeKey, dedupeMs, now)
    if (repeated) {
      const read = repeated.read && input.read === true
      return { outcome: 'deduped', record: this.#write({ ...repeated, read }, input, repeated.count ?? 1) }
    }
    const first = this.#fold(this.#series, coalesceKey, COALESCE_MS, now)
    if (first) return { outcome: 'coalesced', record: this.#write(first, input, (first.count ?? 1) + 1) }

    if (NOTIFICATION_KINDS[kind].switch !== 'always' && !this.#rates.accept(now, input.rate)) {
      if (this.#limited++ % 100 === 0)
        logger.info('notifications dropped by a rate limit', { dropped: this.#limited, kind })
      return { outcome: 'limited', record: null }
    }
    const id = newId()
    if (dedupeKey !== undefined) this.#repeats.set(dedupeKey, { id, at: now, isResolved: false })
    if (coalesceKey !== undefined) this.#series.set(coalesceKey, { id, at: now, isResolved: false })
    const fresh: NotificationRecord = {
      id,
      kind,
      severity: NOTIFICATION_KINDS[kind].severity,
      title: '',
      body: '',
      time: 0,
      source: {},
      actions: [...(input.actions ?? [])],
      read: input.read ?? false,
      ...(input.sticky && { sticky: true }),
    }
    return { outcome: 'added', record: this.#write(fresh, input, 1) }
  }

  /** Without ids, marks all records. */
  markRead(ids?: readonly string[]): void {
    const isMeant = (record: NotificationRecord) => !record.read && (ids?.includes(record.id) ?? true)
    if (!this.#records.some(isMeant)) return
    this.#replace(this.#records.map((record) => (isMeant(record) ? { ...record, read: true } : record)))
  }

  /** What was reported with this `dedupeKey` is over. The record counts as read until the event is repeated. */
  resolve(dedupeKey: string): void {
    const fold = this.#repeats.get(dedupeKey)
    if (!fold || this.get(fold.id)?.read !== false) return
    fold.isResolved = true
    this.markRead([fold.id])
  }

  remove(id: string): void {
    if (this.get(id)) this.#replace(this.#records.filter((record) => record.id !== id))
  }

  clear(): void {
    if (this.#records.length > 0) this.#replace([])
  }

  /** Resolves when all changes so far are saved, or saving them has failed. */
  async flush(): Promise<void> {
    await this.ready
    await this.#saving
  }

  dispose(): void {
    this.#isOver = true
    this.#changes.clear()
  }

  async #load(): Promise<void> {
    try {
      const stored = await this.#meta.get(NOTIFICATION_HISTORY_KEY)
      if (!Array.isArray(stored)) return
      const oldest = (await this.#settledTime()) - NOTIFICATION_HISTORY_DAYS * DAY_MS
      const valid = stored
        .flatMap((record) => NotificationRecord.safeParse(record).data ?? [])
        .filter(({ time }) => time >= oldest)
        // Whatever asked has ended with the application.
        .filter(({ kind, sticky }) => !sticky && kind !== 'terminal.input' && kind !== 'share.request')
        // Ended transfers are not kept. What one has left unfinished is resumed in the list of transfers.
        .map((record) => ({ ...record, actions: record.actions.filter((action) => action !== 'retry-transfer') }))
      // Other records may have been added meanwhile.
      this.#records = newest([...this.#records, ...valid.filter(({ id }) => !this.get(id))])
      if (valid.length > 0) this.#changes.emit()
    } catch (error) {
      logger.warn('could not read the notification history', { error: messageOf(error) })
    }
  }

  /** The existing record that the event is merged into. */
  #fold(folds: Folds, key: string | undefined, windowMs: number, now: number): NotificationRecord | undefined {
    const fold = key === undefined ? undefined : folds.get(key)
    const record = fold && now - fold.at <= windowMs ? this.get(fold.id) : undefined
    if (!fold || !record || (record.read && !fold.isResolved)) return undefined
    fold.at = now
    fold.isResolved = false
    return record
  }

  #write(old: NotificationRecord, input: StoreInput, count: number): NotificationRecord {
    const { title, body } = input.text(count)
    const record: NotificationRecord = {
      ...old,
      title: sanitizeNotificationText(title, NOTIFICATION_TITLE_MAX),
      body: sanitizeNotificationText(body, input.bodyMax ?? NOTIFICATION_BODY_MAX),
      time: this.#clock(),
      severity: input.severity ?? old.severity,
      source: { ...(input.source ? checked(input.source) : old.source) },
      ...(count > 1 && { count }),
    }
    if (count > 1) {
      // The record now stands for several events, so it cannot refer to a single one.
      delete record.source.transferId
      delete record.source.sessionId
    }
    this.#replace([record, ...this.#records.filter(({ id }) => id !== record.id)])
    return record
  }

  #replace(records: readonly NotificationRecord[]): void {
    this.#records = newest(records)
    const ids = new Set(this.#records.map(({ id }) => id))
    for (const folds of [this.#repeats, this.#series])
      for (const [key, { id }] of folds) if (!ids.has(id)) folds.delete(key)
    this.#changes.emit()
    this.#isSaved = false
    this.#saving ??= this.#save()
  }

  /** Runs one write at a time. Changes during a write are saved by the next one. */
  async #save(): Promise<void> {
    // Otherwise the stored history would be overwritten before it was read.
    await this.ready
    while (!this.#isSaved && !this.#isOver) {
      this.#isSaved = true
      await this.#meta.set(NOTIFICATION_HISTORY_KEY, this.#records).catch((error: unknown) => {
        logger.warn('could not save the notification history', { error: messageOf(error) })
      })
    }
    this.#saving = undefined
  }
}

/** A window refuses the whole list for one record that breaks its schema. */
function checked(source: NotificationSource): NotificationSource {
  const { data, error } = NotificationSource.safeParse(source)
  if (error) logger.warn('a notification leads nowhere, because its source is invalid', { error: messageOf(error) })
  return data ?? {}
}

function newest(records: readonly NotificationRecord[]): readonly NotificationRecord[] {
  return records.toSorted((a, b) => b.time - a.time).slice(0, NOTIFICATION_HISTORY_MAX)
}
