import { faultOf, faultText } from '#core-model/connect/connect-fault'
import type { ConnectProgress } from '#core-model/connect/connect-progress'
import type { ConnectTextKey } from '#core-model/connect/connect-text'
import { formatDecimal } from '#core-model/i18n/messages'
import { i18n, uiLocale } from '../i18n/i18n.ts'
import { shownName } from './file-name.ts'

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

export interface AnyError {
  message: string
  kind?: string
  code?: unknown
  details?: unknown
}

/** The message of any error, in the person's language if its code has a text or it tells who could not reach whom. */
export function errorText(error: AnyError): string {
  const fault = faultOf(error)
  if (fault) return faultText(fault, translateConnect)
  const { path, variant, cause, ...details }: { path?: unknown; variant?: unknown; cause?: AnyError } = Object(
    error.details,
  )
  const code = [error.kind ?? error.code, variant].filter(Boolean).join('_')
  let isComplete = true
  const text: string = i18n.t(`common:failure.${code}`, {
    defaultValue: '',
    replace: {
      ...details,
      reason: cause && reasonText(cause),
      path: typeof path === 'string' ? shownName(path) : undefined,
    },
    missingInterpolationHandler: () => void (isComplete = false),
  })
  return isComplete && text ? text : error.message
}

/** The same without the file that the error is about, for a place that names the file itself. */
export function reasonText(error: AnyError): string {
  const text = errorText(error)
  const { path }: { path?: unknown } = Object(error.details)
  const end = typeof path === 'string' ? shownName(path) : ''
  return end && text.endsWith(end) ? text.slice(0, -end.length).replace(/[\s:]+$/, '') : text
}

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
