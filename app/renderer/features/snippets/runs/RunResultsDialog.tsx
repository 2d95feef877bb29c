import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { terminalText } from '#core-model/terminal/terminal-text'
import { invoke } from '../../../bridge.ts'
import { HOST_MARKS } from '../../../fleet/marks.tsx'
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
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { Table } from '../../../kit/screens/Table.tsx'
import { codeClass } from '../../../kit/styles.ts'
import { type RunHost, failedCount, progressText } from './progress.ts'
import { askForRun, useFleetRuns } from './store.ts'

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
      <Table
        label={title}
        columns="grid-cols-[minmax(0,1.25fr)_8.5rem_5.5rem_3.5rem_minmax(0,1fr)_1.75rem]"
        headings={[
          ...COLUMNS.map((column) => t(`fleetRun.col.${column}`)),
          <span key="actions" className="sr-only">
            {t('fleetRun.col.actions')}
          </span>,
        ]}
        rows={hosts}
        renderCells={(host) => <Cells host={host} onShow={onShow} />}
      />
    </Dialog>
  )
}

function Cells({ host, onShow }: { host: RunHost; onShow: (hostId: string) => void }) {
  const { t } = useTranslation('snippets')
  const { hostId, label, status, error, exitCode, durationMs, preview } = host
  return (
    <>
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
      <span role="cell">
        {(preview.length > 0 || error) && (
          <IconButton size="sm" label={labelled(t('fleetRun.show'), label)} onClick={() => onShow(hostId)}>
            <ChevronIcon />
          </IconButton>
        )}
      </span>
    </>
  )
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
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="xl"
      title={t('fleetRun.outputOf', { host: label })}
      description={title}
      footer={
        <>
          <Button autoFocus className="mr-auto" onClick={onBack}>
            <ChevronIcon direction="left" />
            {t('fleetRun.back')}
          </Button>
          <Button disabled={text === ''} onClick={() => void copyText(text)}>
            {t('fleetRun.copy')}
          </Button>
          <Button variant="primary" onClick={onClose}>
            {t('common:actions.close')}
          </Button>
        </>
      }
    >
      {error && <Notice tone="danger">{error.message}</Notice>}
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
