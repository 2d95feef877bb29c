/*
 * Shows how a connection attempt is going, as a headline, a list of steps and cards for warnings
 * and failures. What is drawn comes from a `ConnectProgress` and a `now` that the caller passes
 * in, which the functions of `texts.ts` turn into texts and rows. The one piece of state is the
 * set of steps that were seen unfinished, which decides which ticks are animated.
 */
import { type ComponentProps, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ConnectProgress, StageStatus } from '#core-model/connect/connect-progress'
import { connectElapsedMs, formatConnectText, formatConnectTime } from '../../format/connect.ts'
import { cn } from '../../kit/cn.ts'
import { OutsideText } from '../../kit/display/OutsideText.tsx'
import { StateSign } from '../../kit/display/StateDot.tsx'
import { CheckIcon, WarningIcon } from '../../kit/icons.tsx'
import { captionClass } from '../../kit/styles.ts'
import { type ConnectFailureView, ELAPSED_AFTER_MS, connectHeadline, connectStageRows, machineRowId } from './texts.ts'

/**
 * `failed` adds no class, so that the row keeps the inherited text colour and the error sign alone
 * marks it.
 */
const TONES: Record<StageStatus, string> = {
  pending: 'text-subtle',
  active: 'font-medium',
  waiting: 'font-medium',
  done: 'text-muted',
  failed: '',
}
const GLYPHS = {
  pending: <StateSign tone="off" />,
  active: <StateSign tone="busy" />,
  waiting: <StateSign tone="waiting" />,
  done: <CheckIcon className="text-success" />,
  failed: <StateSign tone="error" />,
}

interface TextBlockProps {
  progress: ConnectProgress
  now: number
  /** Whether the session can be used already. */
  isUp: boolean
  /** Hidden while a question replaces it. Screen readers still read it. */
  isHidden: boolean
}

/** The current step and what it waits for. An empty line keeps its height, so that nothing below moves. */
export function TextBlock({ progress, now, isUp, isHidden }: TextBlockProps) {
  // While retrying, the lead is left out together with its line. In the other phases an empty lead
  // still takes one line. The title stays mounted when `isHidden` is set, so that its `status`
  // role goes on announcing steps.
  const { lead, title, sub } = connectHeadline(progress, now, isUp)
  return (
    <div className={isHidden ? 'sr-only' : 'flex flex-col gap-1'}>
      {progress.phase !== 'retrying' && <p className={cn(captionClass, 'min-h-lh')}>{lead}</p>}
      <p role="status" className="text-xl font-semibold text-balance">
        {title}
      </p>
      {!isHidden && <p className="min-h-lh text-muted">{sub}</p>}
    </div>
  )
}

export function FailureCard({ failure, anchor }: { failure: ConnectFailureView; anchor?: number }) {
  return (
    <Card tone="danger" anchor={anchor}>
      <div className="flex gap-2.5">
        <WarningIcon className="mt-0.5 text-danger" />
        <div role="alert" className="flex min-w-0 flex-col gap-1.5">
          <p className="text-lg font-semibold">{formatConnectText(failure.title)}</p>
          <Reason failure={failure} />
        </div>
      </div>
    </Card>
  )
}

/**
 * Each part is optional and leaves no gap when it is missing. `said` goes to `OutsideText` as it
 * is, without `formatConnectText`.
 */
export function Reason({ failure: { reason, said, at } }: { failure: ConnectFailureView }) {
  return (
    <>
      {reason && <p className="select-text">{formatConnectText(reason)}</p>}
      {said && <OutsideText>{said}</OutsideText>}
      {at && <p className="text-sm text-muted">{formatConnectText(at)}</p>}
    </>
  )
}

export function StageList({ progress, now }: { progress: ConnectProgress; now: number }) {
  const { t } = useTranslation('connect')
  // `room` counts lines: with 5, the minimum height is 5 lines plus 4 gaps of 0.25rem, the same
  // gap that `gap-1` sets. Change both together.
  const { rows, room } = connectStageRows(progress)
  // Times appear on all rows at once, when the whole attempt has lasted long enough, except on
  // rows without `ms`.
  const showsTimes = connectElapsedMs(progress, now) >= ELAPSED_AFTER_MS
  const seenUnfinished = useSeenUnfinished(progress)
  return (
    <ol
      aria-label={t('list.label')}
      data-folds={room > rows.length || room < progress.stages.length || undefined}
      // Rows expand and collapse within the height of the longest list.
      style={{ minHeight: `calc(${room}lh + ${room - 1} * 0.25rem)` }}
      className="connect-stages mx-auto flex w-80 max-w-full flex-col gap-1 text-start"
    >
      {rows.map(({ id, status, text, ms }) => (
        <li
          key={id}
          aria-current={status === 'active' || status === 'waiting' ? 'step' : undefined}
          data-ticks={(status === 'done' && seenUnfinished.has(id)) || undefined}
          className={cn('relative flex items-center gap-2.5', TONES[status])}
        >
          <span className="grid size-4 shrink-0 place-items-center">{GLYPHS[status]}</span>
          <span className="sr-only">{t(`list.status.${status}`)}: </span>
          <span className="min-w-0 flex-1 truncate">{formatConnectText(text)}</span>
          {showsTimes && ms !== undefined && (
            <span className="shrink-0 text-sm text-subtle tabular-nums">{formatConnectTime(ms)}</span>
          )}
        </li>
      ))}
    </ol>
  )
}

/** Only a step that finishes while it is visible gets an animated tick. */
function useSeenUnfinished({ stages }: ConnectProgress): ReadonlySet<string> {
  // A row can stand for one step or for a whole machine, so both ids are noted. If one step of hop
  // 0 is done and the next is active, the set holds the active step's id and `machineRowId(0)`.
  const unfinished = new Set(
    stages.flatMap(({ id, hop, status }) => (status === 'done' ? [] : [id, machineRowId(hop)])),
  )
  const [seen, setSeen] = useState(unfinished)
  // Setting state during rendering makes React render again before it shows anything. The subset
  // check ends that loop, because after the union nothing is new. Ids are never removed, so a step
  // that was already done at mount does not tick.
  if (!unfinished.isSubsetOf(seen)) setSeen(seen.union(unfinished))
  return seen
}

interface CardProps extends ComponentProps<'div'> {
  tone: 'warning' | 'danger'
  /** The position of the waypoint that the card points at, from 0 for the first to 1 for the last. */
  anchor?: number
}

export function Card({ tone, anchor, ...props }: CardProps) {
  // An anchor of 0 is valid, so presence is tested against `undefined` and not by truthiness.
  // Since `props` is spread last, a `className` or `style` from the caller replaces the one set
  // here.
  const style: Record<`--${string}`, number | undefined> = { '--anchor': anchor }
  return (
    <div
      data-tone={tone}
      data-anchored={anchor !== undefined || undefined}
      style={style}
      className="connect-card"
      {...props}
    />
  )
}
