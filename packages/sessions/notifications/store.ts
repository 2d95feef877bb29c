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
  type NotificationSource,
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
  /** For a record that stands for so many events. Called only for an event that is kept. */
  text: (count: number) => NotificationText
  read?: boolean
  /** In place of the kind's own. */
  severity?: NotificationSeverity | undefined
  source?: NotificationSource | undefined
  actions?: readonly NotificationAction[] | undefined
  sticky?: boolean | undefined
  /** A repeat within this time of the last one only renews the record, as long as it is unread. */
  dedupeKey?: string | undefined
  dedupeMs?: number | undefined
  /** The same, but the record counts the events. */
  coalesceKey?: string | undefined
  coalesceMs?: number | undefined
  rate?: Rate | undefined
}

export type AddResult =
  | { outcome: 'added' | 'deduped' | 'coalesced'; record: NotificationRecord }
  | { outcome: 'limited'; record: null }

/** The record that later events of one key are folded into, and when the last one was. */
type Folds = Map<string, { id: string; at: number }>

/** What has been notified in the last weeks, on this device. Its records never change: a newer one takes the place. */
export class NotificationStore {
  /** The stored history has been read. Never fails. */
  readonly ready: Promise<void>
  readonly #meta: SessionDeps['meta']
  readonly #clock: () => number
  readonly #changes = new Emitter(logger.warn, 'notification listener threw')
  readonly #rates = new RateLimits()
  readonly #repeats: Folds = new Map()
  readonly #series: Folds = new Map()
  /** The newest first. */
  #records: readonly NotificationRecord[] = []
  #limited = 0
  #isSaved = true
  #saving: Promise<void> | undefined
  #isOver = false

  constructor(meta: SessionDeps['meta'], clock: () => number) {
    this.#meta = meta
    this.#clock = clock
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
    const now = this.#clock()
    const { kind, dedupeKey, dedupeMs = DEDUPE_MS, coalesceKey, coalesceMs = COALESCE_MS } = input
    const repeated = this.#fold(this.#repeats, dedupeKey, dedupeMs, now)
    if (repeated) return { outcome: 'deduped', record: this.#write(repeated, input, repeated.count ?? 1, now) }
    const first = this.#fold(this.#series, coalesceKey, coalesceMs, now)
    if (first) return { outcome: 'coalesced', record: this.#write(first, input, (first.count ?? 1) + 1, now) }

    if (NOTIFICATION_KINDS[kind].switch !== 'always' && !this.#rates.accept(now, input.rate)) {
      if (this.#limited++ % 100 === 0)
        logger.info('notifications dropped by a rate limit', { dropped: this.#limited, kind })
      return { outcome: 'limited', record: null }
    }
    const id = newId()
    if (dedupeKey !== undefined) this.#repeats.set(dedupeKey, { id, at: now })
    if (coalesceKey !== undefined) this.#series.set(coalesceKey, { id, at: now })
    const fresh: NotificationRecord = {
      id,
      kind,
      severity: NOTIFICATION_KINDS[kind].severity,
      title: '',
      body: '',
      time: now,
      source: {},
      actions: [...(input.actions ?? [])],
      read: input.read ?? false,
      ...(input.sticky && { sticky: true }),
    }
    return { outcome: 'added', record: this.#write(fresh, input, 1, now) }
  }

  /** Without ids, all of them. */
  markRead(ids?: readonly string[]): void {
    const isMeant = (record: NotificationRecord) => !record.read && (ids?.includes(record.id) ?? true)
    if (!this.#records.some(isMeant)) return
    this.#replace(this.#records.map((record) => (isMeant(record) ? { ...record, read: true } : record)))
  }

  remove(id: string): void {
    if (this.get(id)) this.#replace(this.#records.filter((record) => record.id !== id))
  }

  clear(): void {
    if (this.#records.length > 0) this.#replace([])
  }

  /** Ends when all changes so far are written, or have failed to be. */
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
      const valid = stored.flatMap((record) => NotificationRecord.safeParse(record).data ?? [])
      // Some may have been added meanwhile.
      this.#records = this.#kept([...this.#records, ...valid.filter(({ id }) => !this.get(id))])
      if (valid.length > 0) this.#changes.emit()
    } catch (error) {
      logger.warn('could not read the notification history', { error: messageOf(error) })
    }
  }

  /** The record that this event belongs to. */
  #fold(folds: Folds, key: string | undefined, windowMs: number, now: number): NotificationRecord | undefined {
    const fold = key === undefined ? undefined : folds.get(key)
    const record = fold && now - fold.at <= windowMs ? this.get(fold.id) : undefined
    if (!fold || !record || record.read) return undefined
    fold.at = now
    return record
  }

  #write(old: NotificationRecord, input: StoreInput, count: number, now: number): NotificationRecord {
    const { title, body } = input.text(count)
    const record: NotificationRecord = {
      ...old,
      title: sanitizeNotificationText(title, NOTIFICATION_TITLE_MAX),
      body: sanitizeNotificationText(body, NOTIFICATION_BODY_MAX),
      time: now,
      severity: input.severity ?? old.severity,
      source: { ...(input.source ?? old.source) },
      ...(count > 1 && { count }),
    }
    if (count > 1) {
      // Of several events, it can name no single one.
      delete record.source.transferId
      delete record.source.sessionId
    }
    this.#replace([record, ...this.#records.filter(({ id }) => id !== record.id)])
    return record
  }

  #kept(records: readonly NotificationRecord[]): readonly NotificationRecord[] {
    const oldest = this.#clock() - NOTIFICATION_HISTORY_DAYS * DAY_MS
    return records
      .filter(({ time }) => time >= oldest)
      .sort((a, b) => b.time - a.time)
      .slice(0, NOTIFICATION_HISTORY_MAX)
  }

  #replace(records: readonly NotificationRecord[]): void {
    this.#records = this.#kept(records)
    const ids = new Set(this.#records.map(({ id }) => id))
    for (const folds of [this.#repeats, this.#series])
      for (const [key, { id }] of folds) if (!ids.has(id)) folds.delete(key)
    this.#changes.emit()
    this.#isSaved = false
    this.#saving ??= this.#save()
  }

  /** One write at a time. What changes during it is written by the next. */
  async #save(): Promise<void> {
    // Else it would be written over before it is read.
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
