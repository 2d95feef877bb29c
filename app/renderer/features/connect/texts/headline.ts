/*
 * Words the lines above the stage list, and the hint for a slow step, from a progress snapshot and
 * the current time. connectHeadline takes the first case that fits: a failure, then an arrival,
 * then the step in focus. The helpers each supply one part or undefined, and line translates and
 * joins the parts that exist. No state is kept between calls, so elapsed times and countdowns
 * advance when the caller passes a newer time.
 */
import type { ConnectProgress, ConnectStage } from '#core-model/connect/connect-progress'
import { currentStage } from '#core-model/connect/connect-stages'
import { type ConnectMessage, connectElapsedMs, formatConnectText, namesBetween } from '../../../format/connect.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { connectFailureView } from './failure.ts'
import { hostName } from './route.ts'
import { ELAPSED_AFTER_MS, connectStageRows } from './stage-rows.ts'
import { stepOf } from './steps.ts'

/** The three translated lines above the list. The first and last may be empty. */
export interface Headline {
  lead: string
  title: string
  sub: string
}

/** How long a step may take before the screen suggests what may be wrong. */
const SLOW_AFTER_MS = { resolve: 4000, reach: 5000, identity: 6000, auth: 8000, open: 8000 }

export function connectHeadline(progress: ConnectProgress, now: number): Headline {
  const { phase } = progress
  const failure = connectFailureView(progress)
  // This comes before any look at the phase, so the last error stays in the title while a retry is
  // pending.
  if (failure) {
    const sub = phase === 'retrying' ? line(attemptOf(progress), countdownOf(progress, now)) : ''
    return { lead: '', title: line(failure.title), sub }
  }
  const count = phase === 'connecting' || phase === 'ready' ? connectStageRows(progress).count : undefined
  if (phase === 'ready') return { lead: line(count), title: line(arrivalOf(progress)), sub: '' }
  const stage = stageInFocus(progress)
  return {
    lead: line(reconnectOf(progress), count),
    title: line(stage ? stepOf(progress, stage) : { key: 'step.starting' }),
    sub: line(awaitedBy(progress, stage), elapsedOf(progress, now)),
  }
}

export function connectSlowHint(progress: ConnectProgress, now: number): ConnectMessage | undefined {
  const stage = currentStage(progress.stages)
  // No hint appears while a question is open or a machine is being woken, since the delay then
  // says nothing about a fault.
  if (!isUnderWay(progress) || isOnDevice(progress) || stage?.status !== 'active' || stage.waking) return undefined
  const step = stage.resolving ? 'resolve' : stage.kind
  // A stage without a start time counts as 0 ms old and gets no hint. With a start time, reach
  // gets its hint from exactly 5000 ms on.
  if (now - (stage.startedAt ?? now) < SLOW_AFTER_MS[step]) return undefined
  return { key: `slow.${step}`, params: { host: hostName(progress, stage.hop) } }
}

/** Between two steps, this is the next one. */
function stageInFocus({ stages }: ConnectProgress): ConnectStage | undefined {
  // Before any stage is done, a pending one is not taken as the next, and the title stays at
  // "step.starting".
  const hasBegun = stages.some(({ status }) => status === 'done')
  return currentStage(stages) ?? stages.find(({ status }) => hasBegun && status === 'pending')
}

function awaitedBy(progress: ConnectProgress, stage: ConnectStage | undefined): ConnectMessage {
  // The order of these checks is a priority: a question to the user outranks a name lookup, which
  // outranks the proxy.
  if (!stage || isOnDevice(progress)) return { key: 'on.device' }
  if (stage.wait) return { key: 'on.you' }
  if (stage.resolving) return { key: 'on.dns' }
  if (stage.via === 'proxy') return { key: 'on.proxy' }
  return { key: 'on.host', params: { host: hostName(progress, stage.hop) } }
}

function elapsedOf(progress: ConnectProgress, now: number): string | undefined {
  const ms = connectElapsedMs(progress, now)
  // The time is hidden during a wait, and below the threshold. From there it is cut to whole
  // seconds, so 2900 ms shows as 2.
  return isUnderWay(progress) && ms >= ELAPSED_AFTER_MS
    ? i18n.t('notify:duration.s', { s: Math.floor(ms / 1000) })
    : undefined
}

function arrivalOf(progress: ConnectProgress): ConnectMessage {
  const names = namesBetween(progress)
  // The last name is split off for the "and" text: names a, b, c become the list "a, b" and the
  // last name c. A single name is used as it is.
  const last = names.pop()
  if (progress.reconnect) return { key: 'done.rearrived' }
  if (!last) return { key: 'done.arrived' }
  const via = names.length > 0 ? line({ key: 'done.and', params: { list: names.join(', '), last } }) : last
  return { key: 'done.arrivedThrough', params: { via } }
}

function reconnectOf({ reconnect, attempt, maxAttempts: max }: ConnectProgress): ConnectMessage | undefined {
  if (!reconnect) return undefined
  // Attempt 0 or an unknown maximum gives the text without numbers.
  return attempt && max ? { key: 'lead.reconnectAttempt', params: { attempt, max } } : { key: 'lead.reconnect' }
}

function attemptOf({ attempt, maxAttempts: max }: ConnectProgress): ConnectMessage | undefined {
  if (!attempt) return undefined
  return max ? { key: 'retry.attempt', params: { attempt, max } } : { key: 'retry.attemptOnly', params: { attempt } }
}

function countdownOf({ retryAt }: ConnectProgress, now: number): ConnectMessage | undefined {
  if (retryAt === undefined) return undefined
  // Rounding up keeps the countdown from reaching zero early: 2300 ms left shows 3, and 1 ms left
  // still shows 1. At 0 or past the time, the text changes to "now".
  const seconds = Math.ceil((retryAt - now) / 1000)
  return seconds > 0 ? { key: 'retry.in', params: { seconds } } : { key: 'retry.now' }
}

const isUnderWay = ({ phase, wait }: ConnectProgress): boolean => phase === 'connecting' && !wait
const isOnDevice = ({ protocol }: ConnectProgress): boolean => protocol === 'local' || protocol === 'serial'

/**
 * An undefined part becomes an empty array, which flatMap drops, so no stray separator is left.
 * With no parts the result is an empty string.
 */
const line = (...parts: (ConnectMessage | string | undefined)[]): string =>
  parts.flatMap((part) => (typeof part === 'object' ? formatConnectText(part) : (part ?? []))).join(' · ')
