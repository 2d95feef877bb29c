/*
 * Shows a host's processor, memory and disk load as small meters in a pane. The outer component
 * checks the host's setting and the session; only when it mounts the inner one does sampling
 * begin. Each sample then becomes percentages and texts, which the meters limit to their range and
 * colour.
 */
import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../bridge.ts'
import type { PaneSlotProps } from '../../frame/registry.ts'
import { uiLocale } from '../../i18n/i18n.ts'
import { useIsAppBlocked } from '../../state/lock.ts'
import { useResolvedHost } from '../../state/queries.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { useIsConnected } from '../../workspace/status.ts'

/** Each sample runs a command on the host. */
const METRICS_INTERVAL_MS = 5000

/** Shows the load of a host for which the metrics bar is turned on. */
export function MetricsStrip({ pane }: PaneSlotProps) {
  const isOn = useResolvedHost(hostIdOf(pane)).data?.metricsStrip.value
  // Nothing appears while the host is still being resolved, or before the pane has a session.
  return isOn && pane.sessionId && <Readings paneId={pane.paneId} sessionId={pane.sessionId} />
}

/** Samples only while visible: rendered only for panes on screen, and the query pauses while the page is hidden. */
function Readings({ paneId, sessionId }: { paneId: string; sessionId: string }) {
  const { t } = useTranslation('terminal')
  const isReady = useIsConnected(paneId)
  const isAppBlocked = useIsAppBlocked()
  // The session is in the key, so a new session never starts with the readings of an old one. The
  // stale time equals the interval: returning to the window samples at once only if the last
  // reading is at least five seconds old.
  const { data: reading } = useQuery({
    queryKey: ['metrics.sample', sessionId],
    queryFn: () => invoke('metrics.sample', { sessionId }),
    enabled: isReady && !isAppBlocked,
    staleTime: METRICS_INTERVAL_MS,
    refetchInterval: METRICS_INTERVAL_MS,
    refetchOnWindowFocus: true,
  })
  // Also covers the time before the first sample.
  if (reading?.state !== 'ok') return null

  const { cpuPercent, mem, disk } = reading
  // For 12 of 15.625 GiB this gives 76.8 percent; `Meter` rounds it to 77.
  const usage = ({ used, total }: { used: number; total: number }) => ({
    percent: (100 * used) / total,
    text: t('metrics.ofGib', { used: gib(used), total: gib(total) }),
  })
  return (
    // Not a live region: it changes every few seconds.
    <div
      role="status"
      aria-live="off"
      aria-label={t('metrics.label')}
      className="@container flex h-6 shrink-0 items-center gap-3 overflow-hidden border-b bg-surface px-2.5 text-xs"
    >
      {cpuPercent !== null && (
        <Meter
          label={t('metrics.cpu')}
          percent={cpuPercent}
          text={t('metrics.percent', { pct: Math.round(cpuPercent) })}
        />
      )}
      {mem && <Meter label={t('metrics.mem')} {...usage(mem)} />}
      {disk && <Meter label={t('metrics.disk')} {...usage(disk)} />}
    </div>
  )
}

function Meter({ label, percent, text }: { label: string; percent: number; text: string }) {
  // A percentage of nothing is NaN.
  const value = Math.min(100, Math.max(0, Math.round(percent) || 0))
  // Uses the rounded value, so 89.5 already counts as 90.
  const tone = value >= 90 ? 'bg-danger' : value >= 75 ? 'bg-warning' : 'bg-primary'
  return (
    <div
      role="meter"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={value}
      aria-valuetext={text}
      title={text}
      className="grid grid-cols-[auto_minmax(1rem,3rem)_minmax(0,auto)] items-center gap-1.5"
    >
      <span className="text-muted">{label}</span>
      <span className="h-1 overflow-hidden rounded-full bg-pressed">
        <span className={`block h-full ${tone}`} style={{ width: `${value}%` }} />
      </span>
      <span className="truncate tabular-nums @max-[28rem]:hidden">{text}</span>
    </div>
  )
}

/**
 * One decimal below 100 and none from there on: 15.625 becomes 15.6, and 1024 stays "1024" without
 * a separator.
 */
function gib(bytes: number): string {
  const value = bytes / 1024 ** 3
  const digits = value >= 100 ? 0 : 1
  return value.toLocaleString(uiLocale(), {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
    useGrouping: false,
  })
}
