/*
 * Draws the steps of a connection as a list that changes with each new progress value. Rows come
 * ready made from `connectStageRows`, and this code adds tone, glyph, spoken status and elapsed
 * time. A hook remembers in component state which rows were seen unfinished, and that memory
 * decides whose tick is marked for animation. It lasts as long as the mounted list does.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ConnectProgress, StageStatus } from '#core-model/connect/connect-progress'
import { connectElapsedMs, formatConnectText, formatConnectTime } from '../../../format/connect.ts'
import { cn } from '../../../kit/cn.ts'
import { CheckIcon, CloseIcon } from '../../../kit/icons.tsx'
import { ELAPSED_AFTER_MS, connectStageRows, machineRowId } from '../texts/stage-rows.ts'

const TONES: Record<StageStatus, string> = {
  pending: 'text-subtle',
  active: 'font-medium',
  waiting: 'font-medium',
  done: 'text-muted',
  failed: '',
}
const GLYPHS = {
  pending: <span className="size-2 rounded-full border border-control" />,
  active: <span className="size-2 rounded-full bg-primary" />,
  waiting: <span className="size-2 rounded-full bg-warning" />,
  done: <CheckIcon className="text-success" />,
  failed: <CloseIcon className="text-danger" />,
}

export function StageList({ progress, now }: { progress: ConnectProgress; now: number }) {
  const { t } = useTranslation('connect')
  const { rows, room } = connectStageRows(progress)
  // The threshold applies to the connection as a whole, so the times of the rows appear together
  // rather than one by one.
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
  // A row can stand for one stage or for a whole machine, so both ids are noted. A failed stage
  // counts as unfinished too.
  const unfinished = new Set(
    stages.flatMap(({ id, hop, status }) => (status === 'done' ? [] : [id, machineRowId(hop)])),
  )
  const [seen, setSeen] = useState(unfinished)
  // Setting state during render is safe from looping because the union makes the next check pass.
  // Ids are added and not removed: if b is active at first and then done, b stays in `seen` and
  // ticks, while a stage already done at mount does not.
  if (!unfinished.isSubsetOf(seen)) setSeen(seen.union(unfinished))
  return seen
}
