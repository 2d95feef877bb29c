import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { terminalText } from '#core-model/terminal/terminal-text'
import { invoke } from '../../../bridge.ts'
import { HOST_MARKS } from '../../../fleet/marks.tsx'
import { errorText } from '../../../format/connect.ts'
import { MISSING } from '../../../format/dates.ts'
import { labelled } from '../../../format/labelled.ts'
import { uiLocale } from '../../../i18n/i18n.ts'
import { copyText } from '../../../kit/clipboard.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { ChevronIcon } from '../../../kit/icons.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { Table } from '../../../kit/screens/Table.tsx'
import { codeClass } from '../../../kit/styles.ts'
import { useNow } from '../../../state/clock.ts'
import { type RunHost, failedCount, progressText } from './progress.ts'
import { askForRun, cancelRun, letRunFinish, useFleetRuns } from './store.ts'

const COLUMNS = ['host', 'status', 'exit', 'time', 'output'] as const

/** The progress and output of a run for each host. Closing the dialog does not stop the run. */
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
  const isCancelled = useFleetRuns(({ cancelledId }) => cancelledId === runId)
  const begun = hosts.filter(({ status, stop }) => status === 'running' && !stop)
  const count = failedCount(run)
  const again = useSubmit(true, () => askForRun(() => invoke('fleet.run.rerun', { runId })))

  function stopAll(): void {
    letRunFinish()
    for (const { hostId } of begun) void attempt(() => invoke('fleet.run.stop', { runId, hostId }))
  }

  const footer = (
    <>
      {running && <Button onClick={() => cancelRun(runId)}>{t('fleetRun.cancel')}</Button>}
      {!running && count > 0 && (
        <Button busy={again.isBusy} onClick={again.submit}>
          {t('fleetRun.again', { count })}
        </Button>
      )}
      <Button autoFocus variant="primary" onClick={onClose}>
        {t('common:actions.close')}
      </Button>
    </>
  )
  // Screen readers say how it has ended, but not each host before.
  const progress = <span aria-live={running ? 'off' : 'polite'}>{progressText(t, run)}</span>
  return (
    <Dialog open onOpenChange={onClose} size="wide" title={title} description={progress} footer={footer}>
      {again.error && <p className="text-danger">{again.error}</p>}
      <Table
        label={title}
        columns="grid-cols-[minmax(5rem,11rem)_8.5rem_5.5rem_4rem_minmax(0,1fr)_4rem]"
        headings={[
          ...COLUMNS.map((column) => t(`fleetRun.col.${column}`)),
          <span key="actions" className="sr-only">
            {t('fleetRun.col.actions')}
          </span>,
        ]}
        rows={hosts}
        renderCells={(host) => <Cells runId={runId} host={host} onShow={onShow} />}
      />
      <ConfirmDialog
        open={isCancelled && begun.length > 0}
        destructive
        title={t('fleetRun.stopAllTitle')}
        description={t('fleetRun.stopAllBody', { count: begun.length })}
        confirmLabel={t('fleetRun.stopAll', { count: begun.length })}
        cancelLabel={t('fleetRun.letFinish')}
        onConfirm={stopAll}
        onCancel={letRunFinish}
      />
    </Dialog>
  )
}

interface CellsProps {
  runId: string
  host: RunHost
  onShow: (hostId: string) => void
}

function Cells({ runId, host, onShow }: CellsProps) {
  const { t } = useTranslation('snippets')
  const { hostId, label, status, error, exitCode, durationMs, preview, stop } = host
  return (
    <>
      <span role="cell" title={label} className="font-semibold">
        {label}
      </span>
      <span role="cell" className={cn(status === 'failed' && 'text-danger')}>
        <span className="mr-2 inline-flex align-middle">{HOST_MARKS[status]}</span>
        {t(`fleetRun.status.${stop === 'requested' ? 'stopping' : status}`)}
      </span>
      <span role="cell" className="tabular-nums">
        {exitCode ?? MISSING}
      </span>
      <span role="cell" className="text-muted tabular-nums">
        <Duration host={host} />
      </span>
      {stop === 'refused' ? (
        <span role="cell" title={t('fleetRun.stopRefused')} className="text-danger">
          {t('fleetRun.stopRefused')}
        </span>
      ) : error ? (
        <span role="cell" title={errorText(error)} className={cn(status === 'failed' && 'text-danger')}>
          {errorText(error)}
        </span>
      ) : (
        <span role="cell" title={preview.join('\n')} className="font-mono text-sm whitespace-pre">
          {preview.at(-1) ??
            (durationMs !== null && <span className="font-sans text-muted">{t('fleetRun.noOutput')}</span>)}
        </span>
      )}
      <span role="cell" className="text-right">
        {status === 'running' && (
          <Button
            size="sm"
            aria-label={t('fleetRun.stopOn', { host: label })}
            disabled={stop === 'requested'}
            onClick={() => void attempt(() => invoke('fleet.run.stop', { runId, hostId }))}
          >
            {t('fleetRun.stop')}
          </Button>
        )}
        {(preview.length > 0 || error) && (
          <IconButton size="sm" label={labelled(t('fleetRun.show'), label)} onClick={() => onShow(hostId)}>
            <ChevronIcon />
          </IconButton>
        )}
      </span>
    </>
  )
}

/** How long the command took, or has been running. */
function Duration({ host: { durationMs, runningSince } }: { host: RunHost }) {
  const now = useNow(runningSince === undefined ? undefined : 1000)
  if (runningSince !== undefined) return secondsText(Math.floor(Math.max(0, now - runningSince) / 1000) * 1000)
  return durationMs === null ? MISSING : secondsText(durationMs)
}

/** With decimals, since most commands take less than a second. */
const secondsText = (ms: number): string =>
  new Intl.NumberFormat(uiLocale(), {
    style: 'unit',
    unit: 'second',
    unitDisplay: 'narrow',
    maximumFractionDigits: ms < 10_000 ? 1 : 0,
  }).format(ms / 1000)

interface HostOutputProps {
  run: FleetRunView
  host: RunHost
  onBack: () => void
  onClose: () => void
}

/** The complete output of one host. Control sequences are interpreted, not shown. */
function HostOutput({ run, host, onBack, onClose }: HostOutputProps) {
  const { t } = useTranslation(['snippets', 'common'])
  const { runId, title } = run
  const { hostId, label, status, truncated, error } = host
  const output = useQuery({
    // Includes the status, because a rerun has other output.
    queryKey: ['fleet.run.output', runId, hostId, status, host.durationMs],
    queryFn: async () => terminalText((await invoke('fleet.run.output', { runId, hostId })).text),
    gcTime: 0,
  })
  const text = output.data ?? ''
  const again = useSubmit(!run.running, () =>
    askForRun(() => invoke('fleet.run.rerun', { runId, hostIds: [hostId] })).then(onBack),
  )
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="wide"
      title={t('fleetRun.outputOf', { host: label })}
      description={title}
      footer={
        <>
          <Button autoFocus className="mr-auto" onClick={onBack}>
            <ChevronIcon direction="left" />
            {t('fleetRun.back')}
          </Button>
          {status === 'unknown' && (
            <Button busy={again.isBusy} disabled={run.running} onClick={again.submit}>
              {t('fleetRun.againOn', { host: label })}
            </Button>
          )}
          <Button disabled={text === ''} onClick={() => void copyText(text)}>
            {t('fleetRun.copy')}
          </Button>
          <Button variant="primary" onClick={onClose}>
            {t('common:actions.close')}
          </Button>
        </>
      }
    >
      {error && <Notice tone={status === 'failed' ? 'danger' : 'warning'}>{errorText(error)}</Notice>}
      {again.error && <p className="text-danger">{again.error}</p>}
      {truncated && <Notice>{t('fleetRun.truncated')}</Notice>}
      {output.error ? (
        <LoadFailure error={output.error} onRetry={output.refetch} />
      ) : (
        <pre tabIndex={0} aria-busy={output.isPending} className={`${codeClass} min-h-32 overflow-y-auto`}>
          {text}
        </pre>
      )}
    </Dialog>
  )
}
