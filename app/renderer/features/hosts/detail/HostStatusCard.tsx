/*
 * Shows the condition of one host: an up or down dot, processor, memory, uptime, failed units and
 * disks. A background query reads the status, and the Refresh button makes the same call with
 * `connect: true` and writes the answer into the same cache entry, so both paths feed one render.
 * The dot combines that answer with the live connection state and the reachability check. The
 * figures are small components that deal with their own missing values and share one meter.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import type { TFunction } from 'i18next'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { HostStatus } from '#contract/ipc/views/host-status'
import { invoke } from '../../../bridge.ts'
import { formatBytes } from '../../../format/bytes.ts'
import { uiLocale } from '../../../i18n/i18n.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { ProgressBar } from '../../../kit/display/ProgressBar.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { useHasRested } from '../../../kit/screens/rested.ts'
import { sectionTitleClass } from '../../../kit/styles.ts'
import { useIsAppBlocked } from '../../../state/lock.ts'
import { agoText } from '../browser/usage.ts'
import { useIsReachChecked, useReachability } from '../reach/reachability.ts'
import type { LiveState } from '../screen/screen.ts'

/**
 * Applies only while the latest answer is `ok`; see `refetchInterval` below.
 */
const READ_EVERY_MS = 60_000

interface HostStatusCardProps {
  hostId: string
  /** Where the host leads. */
  target: string
  /**
   * Part of the query key, so a change of connection state moves the card to another cache entry
   * and figures read in the earlier state are not carried over.
   */
  live: LiveState | undefined
  /**
   * Passed in, so the age of the reading moves on only when the parent renders with a new value.
   */
  now: number
}

/** Uses an existing connection. Only Refresh may log in. */
export function HostStatusCard({ hostId, target, live, now }: HostStatusCardProps) {
  const { t } = useTranslation('hosts')
  const client = useQueryClient()
  const isBlocked = useIsAppBlocked()
  const hasRested = useHasRested(hostId)
  // Once the host leads elsewhere, it has not the status of the previous machine.
  const queryKey = ['hosts.status', hostId, target, live ?? 'none']
  // Waits until `useHasRested` is true for this host and the app is not blocked.
  const read = useQuery({
    queryKey,
    queryFn: () => invoke('hosts.status', { hostId }),
    enabled: hasRested && !isBlocked,
    // An `unsupported` answer, any other state or a failure gives false, which stops the timer
    // instead of asking a host every minute that has nothing to tell.
    refetchInterval: ({ state }) => state.status === 'success' && state.data?.state === 'ok' && READ_EVERY_MS,
  })
  // Writing into the query's own entry shows the answer at once, and an `ok` answer also sets the
  // minute timer going. If the call fails, nothing is written and the earlier answer stays in the
  // cache.
  const refresh = useSubmit(true, async () =>
    client.setQueryData(queryKey, await invoke('hosts.status', { hostId, connect: true })),
  )
  // React Query keeps the last good data after a failed refetch. Dropping it here prevents old
  // figures from passing for current ones.
  const answer = read.isError ? undefined : read.data
  const reach = useReachability(hostId, target, useIsReachChecked())?.state
  // Any one sign is enough, so a failed reachability check cannot show "down" while a connection
  // is live. With no sign of up and no `down` result, there is no dot at all.
  const isUp = live === 'connected' || answer?.state === 'ok' || reach === 'up'

  return (
    <section aria-label={t('status.title')} className="flex flex-col gap-2.5 rounded-lg border bg-surface p-3 pt-2">
      <div className="flex items-center gap-3">
        <h3 className={sectionTitleClass}>{t('status.title')}</h3>
        {isUp ? (
          <StateDot tone="on" label={t('status.up')} />
        ) : (
          reach === 'down' && <StateDot tone="error" label={t('status.down')} />
        )}
        <Button
          variant="link"
          size="sm"
          title={t('status.refreshHint')}
          busy={refresh.isBusy}
          className="-mr-2 ml-auto"
          onClick={refresh.submit}
        >
          {t(refresh.isBusy ? 'status.refreshing' : 'status.refresh')}
        </Button>
      </div>
      {refresh.error && <ErrorText small>{t('status.error', { message: refresh.error })}</ErrorText>}
      {answer?.state === 'ok' ? (
        <StatusFigures status={answer.status} now={now} />
      ) : answer?.state === 'unsupported' ? (
        <HelpText>
          {answer.kernel ? t('status.unsupportedKernel', { kernel: answer.kernel }) : t('status.unsupported')}
        </HelpText>
      ) : (
        <HelpText>{t(read.isPending && live === 'connected' ? 'status.refreshing' : 'status.notConnected')}</HelpText>
      )}
    </section>
  )
}

/** A meter shows a warning from this percentage on. */
const NEARLY_FULL = 90

function StatusFigures({ status, now }: { status: HostStatus; now: number }) {
  const { t } = useTranslation('hosts')
  // Uptime is compared with null because 0 seconds is a real value, while an empty disk list
  // counts as unknown.
  const { uptimeSec, disks, moreDisks } = status
  return (
    <>
      <dl className="grid gap-x-4 gap-y-3 text-sm tabular-nums @sm:grid-cols-2">
        <Figure label={t('status.cpu')}>
          <Processor {...status} />
        </Figure>
        <Figure label={t('status.memory')}>
          {status.memory ? <Memory {...status.memory} /> : t('status.unknownValue')}
        </Figure>
        <Figure label={t('status.uptime')}>
          {uptimeSec === null ? t('status.unknownValue') : uptimeText(t, uptimeSec)}
        </Figure>
        <Figure label={t('status.failed')}>
          <FailedUnits {...status} />
        </Figure>
        <Figure label={t('status.disks')} className="col-span-full">
          {disks.length === 0 && t('status.unknownValue')}
          {disks.map((disk, at) => (
            <Disk key={at} {...disk} />
          ))}
          <More count={moreDisks} />
        </Figure>
      </dl>
      <p className="text-xs text-muted">
        {t('status.readAt', { ago: agoText(status.at, now) })}
        {status.truncated && ` ${t('status.truncated')}`}
      </p>
    </>
  )
}

/**
 * `min-w-0` lets the grid cell shrink below its content, which the truncated mount paths depend
 * on.
 */
function Figure({ label, className, children }: { label: string; className?: string; children: ReactNode }) {
  return (
    <div className={cn('flex min-w-0 flex-col gap-0.5', className)}>
      <dt className="text-xs font-medium text-muted">{label}</dt>
      <dd className="flex flex-col gap-1">{children}</dd>
    </div>
  )
}

/**
 * Follows the interface language, so 12.5 reads "12,5" where the locale has a decimal comma.
 */
const localNumber = (value: number): string => value.toLocaleString(uiLocale())

function Processor({ cpuPercent, load, cpus }: HostStatus) {
  const { t } = useTranslation('hosts')
  // An idle processor at 0 percent is a valid reading, hence the comparison with null. Usage and
  // load may each appear without the other, but the core count is appended to the load line and
  // does not show without it.
  if (cpuPercent === null && !load) return t('status.unknownValue')
  return (
    <>
      {cpuPercent !== null && (
        <>
          {t('status.cpuValue', { percent: localNumber(cpuPercent) })}
          <Meter percent={cpuPercent} label={t('status.meter', { name: t('status.cpu') })} />
        </>
      )}
      {load && (
        <span className="text-xs text-muted">
          {t('status.load', { one: localNumber(load[0]), five: localNumber(load[1]), fifteen: localNumber(load[2]) })}
          {cpus !== null && ` · ${t('status.cores', { count: cpus })}`}
        </span>
      )}
    </>
  )
}

function Memory({ totalBytes, availableBytes }: NonNullable<HostStatus['memory']>) {
  const { t } = useTranslation('hosts')
  // Everything that is not available counts as used: 16 GB in total with 12 GB available gives 4
  // GB used and a meter at 25 percent.
  const used = totalBytes - availableBytes
  return (
    <>
      {t('status.memoryValue', { used: formatBytes(used), total: formatBytes(totalBytes) })}
      <Meter percent={percentOf(used, totalBytes)} label={t('status.meter', { name: t('status.memory') })} />
    </>
  )
}

function FailedUnits({ failedUnits, moreFailed }: HostStatus) {
  const { t } = useTranslation('hosts')
  // No list and an empty list mean different things: the first gives the `noSystemd` text, the
  // second says that no unit has failed.
  if (!failedUnits) return t('status.noSystemd')
  if (failedUnits.length === 0) return t('status.failedNone')
  return (
    <>
      <span className="font-mono wrap-anywhere whitespace-pre-line text-danger select-text">
        {failedUnits.join('\n')}
      </span>
      <More count={moreFailed} />
    </>
  )
}

function Disk({ mount, sizeBytes, usedBytes, availableBytes }: HostStatus['disks'][number]) {
  const { t } = useTranslation('hosts')
  // Used and free need not add up to the size, for instance where a file system reserves space.
  // The meter goes by used and size alone: 90 of 100 GB fills it to 90 percent even if just 5 GB
  // are free.
  const sizes = { used: formatBytes(usedBytes), size: formatBytes(sizeBytes), free: formatBytes(availableBytes) }
  return (
    <div className="mb-1 flex flex-col gap-1">
      <div className="flex items-baseline justify-between gap-3">
        <span title={mount} className="truncate font-mono">
          {mount}
        </span>
        <span className="shrink-0 text-xs text-muted">{t('status.diskValue', sizes)}</span>
      </div>
      <Meter percent={percentOf(usedBytes, sizeBytes)} label={t('status.diskMeter', { mount })} />
    </div>
  )
}

function More({ count }: { count: number }) {
  const { t } = useTranslation('hosts')
  // Serves both the failed units and the disks, with the same text. At 0 the result is `false`,
  // which React renders as nothing.
  return count > 0 && <span className="text-xs text-muted">{t('status.failedMore', { count })}</span>
}

/**
 * The tone goes by the rounded percentage, so 89.5 already counts as 90 and turns to danger, while
 * 89.4 does not. The bar itself gets the unrounded value.
 */
function Meter({ percent, label }: { percent: number; label: string }) {
  return (
    <ProgressBar
      role="meter"
      value={percent}
      label={label}
      tone={Math.round(percent) >= NEARLY_FULL ? 'danger' : 'primary'}
    />
  )
}

/**
 * A whole of 0 gives an empty meter instead of NaN or Infinity.
 */
const percentOf = (part: number, whole: number): number => (whole > 0 ? (100 * part) / whole : 0)

/**
 * Shows at most two units and cuts off the rest without rounding. 93,784 seconds are 1 day, 2
 * hours, 3 minutes and 4 seconds: 26 full hours modulo 24 leave 2, and the text names 1 day and 2
 * hours. Anything below a minute reads as 0 minutes.
 */
function uptimeText(t: TFunction<'hosts'>, seconds: number): string {
  const [days, hours, minutes] = [
    Math.floor(seconds / 86_400),
    Math.floor(seconds / 3600) % 24,
    Math.floor(seconds / 60) % 60,
  ]
  if (days > 0) return t('status.uptimeDays', { days, hours })
  return hours > 0 ? t('status.uptimeHours', { hours, minutes }) : t('status.uptimeMinutes', { minutes })
}
