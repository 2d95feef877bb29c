import type { ConnectProgress } from '#core-model/connect/connect-progress'
import type { ConnectTextKey } from '#core-model/connect/connect-text'
import { type AnyError, errorText as tellError, reasonText as tellReason } from '#core-model/error-text'
import { formatDecimal } from '#core-model/i18n/messages'
import { i18n, uiLocale } from '../i18n/i18n.ts'

/** A text about a connection, to be translated. */
export interface ConnectMessage {
  key: ConnectTextKey
  params?: Record<string, string | number>
}

/** Translates the text. A placeholder without a parameter becomes empty. */
export const formatConnectText = ({ key, params }: ConnectMessage): string =>
  i18n.t(`connect:${key}`, { replace: params, missingInterpolationHandler: () => '' })

export const translateConnect = (key: ConnectTextKey, params: ConnectMessage['params']): string =>
  formatConnectText({ key, params })

const TRANSLATOR: Parameters<typeof tellError>[1] = {
  error: (key, values) => i18n.t(`errors:${key}`, { replace: values }),
  connect: translateConnect,
}

/** Tells an error of another process in the person's language. What is thrown in this window has such a message already. */
export const errorText = (error: AnyError): string => tellError(error, TRANSLATOR)

/** The same without the file that the error is about, for a place that names the file itself. */
export const reasonText = (error: AnyError): string => tellReason(error, TRANSLATOR)

/** The time that the connection took, without the time spent waiting for the person. */
export function connectElapsedMs({ startedAt, endedAt, waitedMs, wait }: ConnectProgress, now: number): number {
  const end = endedAt ?? now
  return Math.max(0, end - startedAt - waitedMs - (wait ? Math.max(0, end - wait.since) : 0))
}

export function formatConnectTime(ms: number): string {
  if (ms < 10_000) return i18n.t('notify:duration.s', { s: formatDecimal(Math.max(0.1, ms / 1000), 1, uiLocale()) })
  const total = Math.round(ms / 1000)
  const [m, s] = [Math.floor(total / 60), total % 60]
  if (m === 0) return i18n.t('notify:duration.s', { s })
  return s > 0 ? i18n.t('notify:duration.ms', { m, s }) : i18n.t('notify:duration.m', { m })
}

/** The proxy and the jump hosts, in order. */
export const namesBetween = ({ waypoints }: ConnectProgress): string[] =>
  waypoints.flatMap(({ kind, label }) => ((kind === 'proxy' || kind === 'jump') && label ? [label] : []))

/** One line about a successful connection. */
export function connectSummary(progress: ConnectProgress): ConnectMessage | undefined {
  if (progress.phase !== 'ready' || progress.endedAt === undefined) return undefined
  const time = formatConnectTime(connectElapsedMs(progress, progress.endedAt))
  const via = namesBetween(progress).join(', ')
  if (progress.reconnect) return { key: 'done.reconnected', params: { time } }
  return via ? { key: 'done.connectedThrough', params: { via, time } } : { key: 'done.connected', params: { time } }
}
