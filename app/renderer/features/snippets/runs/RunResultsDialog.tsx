import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { invoke } from '../../../bridge.ts'
import { HOST_MARKS } from '../../../fleet/marks.tsx'
import { MISSING } from '../../../format/dates.ts'
import { uiLocale } from '../../../i18n/i18n.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { FLAT_ROW_HEIGHT } from '../../../kit/screens/FlatRow.tsx'
import { VirtualList } from '../../../kit/screens/VirtualList.tsx'
import { captionClass } from '../../../kit/styles.ts'
import { HostOutput } from './HostOutput.tsx'
import { type RunHost, failedCount, progressText } from './progress.ts'
import { askForRun, useFleetRuns } from './store.ts'

const COLUMNS = ['host', 'status', 'exit', 'time', 'output', 'actions'] as const
const ROW_CLASS =
  'grid h-control-sm grid-cols-[minmax(5rem,1fr)_8.5rem_5.5rem_3.5rem_minmax(0,1.5fr)_7.5rem] items-center gap-3 px-3 *:truncate'

/** Host by host, how a run goes and what it printed. Closing it leaves the run going. */
export function RunResultsDialog({ runId, onClose }: { runId: string; onClose: () => void }) {
  const run = useFleetRuns(({ runs }) => runs.find((other) => other.runId === runId))
  const [shownHostId, setShownHostId] = useState<string>()
  if (!run) return null
  const host = run.hosts.find(({ hostId }) => hostId === shownHostId)
  return host ? (
    <HostOutput run={run} host={host} onBack={() => setShownHostId(undefined)} onClose={onClose} />
  ) : (
    <Results run={run} onShow={setShownHostId} onClose={onClose} />
  )
}

interface ResultsProps {
  run: FleetRunView
  onShow: (hostId: string) => void
  onClose: () => void
}

function Results({ run, onShow, onClose }: ResultsProps) {
  const { t } = useTranslation(['snippets', 'common'])
  const { runId, title, hosts, running } = run
  const count = failedCount(run)
  const again = useSubmit(true, () => askForRun(() => invoke('fleet.run.rerun', { runId })))
  const footer = (
    <>
      {running ? (
        <Button onClick={() => void attempt(() => invoke('fleet.run.cancel', { runId }))}>
          {t('fleetRun.cancel')}
        </Button>
      ) : (
        count > 0 && (
          <Button busy={again.isBusy} onClick={again.submit}>
            {t('fleetRun.again', { count })}
          </Button>
        )
      )}
      <Button autoFocus variant="primary" onClick={onClose}>
        {t('common:actions.close')}
      </Button>
    </>
  )
  return (
    <Dialog open onOpenChange={onClose} size="xl" title={title} description={progressText(t, run)} footer={footer}>
      {again.error && <p className="text-danger">{again.error}</p>}
      <div
        role="table"
        aria-label={title}
        aria-rowcount={hosts.length + 1}
        className="flex min-h-0 flex-col rounded-lg border"
      >
        {/* The same gutter as the rows have keeps the columns in line. */}
        <div
          role="row"
          aria-rowindex={1}
          className={cn(ROW_CLASS, captionClass, 'shrink-0 overflow-hidden border-b [scrollbar-gutter:stable]')}
        >
          {COLUMNS.map((column) => (
            <span key={column} role="columnheader" title={t(`fleetRun.col.${column}`)}>
              {column === 'actions' ? (
                <span className="sr-only">{t('fleetRun.col.actions')}</span>
              ) : (
                t(`fleetRun.col.${column}`)
              )}
            </span>
          ))}
        </div>
        <VirtualList
          role="rowgroup"
          tabIndex={0}
          className="h-auto max-h-112 select-text [scrollbar-gutter:stable]"
          items={hosts}
          estimateSize={FLAT_ROW_HEIGHT}
          renderItem={(host, index) => <Row host={host} number={index + 2} onShow={onShow} />}
        />
      </div>
    </Dialog>
  )
}

function Row({ host, number, onShow }: { host: RunHost; number: number; onShow: (hostId: string) => void }) {
  const { t } = useTranslation('snippets')
  const { hostId, label, status, error, exitCode, durationMs, preview } = host
  return (
    <div role="row" aria-rowindex={number} className={cn(ROW_CLASS, 'hover:bg-hover')}>
      <span role="cell" title={label} className="font-semibold">
        {label}
      </span>
      <span role="cell" className={cn(status === 'failed' && 'text-danger')}>
        <span className="mr-2 inline-flex align-middle">{HOST_MARKS[status]}</span>
        {t(`fleetRun.status.${status}`)}
      </span>
      <span role="cell" className="tabular-nums">
        {exitCode ?? MISSING}
      </span>
      <span role="cell" className="text-muted tabular-nums">
        {durationMs === null ? MISSING : secondsText(durationMs)}
      </span>
      {error ? (
        <span role="cell" title={error.message} className="text-danger">
          {t('fleetRun.status.error', { message: error.message })}
        </span>
      ) : (
        <span role="cell" title={preview.join('\n')} className="font-mono text-sm">
          {preview.at(-1) ??
            (durationMs !== null && <span className="font-sans text-muted">{t('fleetRun.noOutput')}</span>)}
        </span>
      )}
      <span role="cell" className="text-right">
        {(preview.length > 0 || error) && (
          <Button variant="link" size="sm" className="px-1" onClick={() => onShow(hostId)}>
            {t('fleetRun.show')} <span className="sr-only">{label}</span>
          </Button>
        )}
      </span>
    </div>
  )
}

/** Most commands take less than one. */
const secondsText = (ms: number): string =>
  new Intl.NumberFormat(uiLocale(), {
    style: 'unit',
    unit: 'second',
    unitDisplay: 'narrow',
    maximumFractionDigits: ms < 10_000 ? 1 : 0,
  }).format(ms / 1000)
