/*
 * Words the state of a host for the list and the detail: a live session first, otherwise the time
 * since its last use.
 */
import { agoParts } from '../../../format/host-display.ts'
import { i18n } from '../../../i18n/i18n.ts'
import type { StateTone } from '../../../kit/display/StateDot.tsx'
import type { LiveState } from '../screen/screen.ts'

const AGO_KEYS = { now: 'agoNow', minutes: 'agoMinutes', hours: 'agoHours', days: 'agoDays' } as const

/** "5 minutes ago", as worded in the list or in the tmux picker. */
export function agoText(at: number, now: number, texts: 'list' | 'tmux' = 'list'): string {
  // The unit picks the text: `minutes` with a count of 5 looks up `agoMinutes` and passes 5 for
  // the plural.
  const { unit, count } = agoParts(at, now)
  return i18n.t(`hosts:${texts}.${AGO_KEYS[unit]}`, { count })
}

const LIVE_SIGNS = {
  connected: { tone: 'on', key: 'hosts:list.connected' },
  connecting: { tone: 'busy', key: 'hosts:list.connecting' },
  waiting: { tone: 'waiting', key: 'terminal:status.awaiting' },
  failed: { tone: 'error', key: 'terminal:status.error' },
} as const

/** Whether a host is connected, or when it was last used. */
export function usageOf(
  live: LiveState | undefined,
  lastUsedAt: number | undefined,
  now: number,
): { tone?: StateTone; label: string } {
  if (live) return { tone: LIVE_SIGNS[live].tone, label: i18n.t(LIVE_SIGNS[live].key) }
  // Compared with undefined, so that a time of 0 still counts as a use. Without a tone, the label
  // alone tells the state.
  if (lastUsedAt === undefined) return { label: i18n.t('hosts:list.neverUsed') }
  return { label: i18n.t('hosts:list.lastUsed', { ago: agoText(lastUsedAt, now) }) }
}
