import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { SeverityIcon } from '../../../kit/display/SeverityIcon.tsx'
import { CloseIcon, Spinner } from '../../../kit/icons.tsx'
import { failedCount, progressText } from './progress.ts'
import { dismissRun, useFleetRuns } from './store.ts'

/** A line for each run on many hosts until it is dismissed. Shows a few at a time; the rest scroll. */
export function RunLines({ onOpen }: { onOpen: (runId: string) => void }) {
  const { t } = useTranslation(['snippets', 'common'])
  const { runs } = useFleetRuns()
  if (runs.length === 0) return null
  return (
    <ul aria-label={t('runOnHosts.collectResults')} className="max-h-28 shrink-0 divide-y overflow-y-auto border-b">
      {runs.map((run) => (
        <li key={run.runId} className="flex items-center gap-2 py-0.5 pr-2 pl-4">
          {run.running ? (
            <Spinner className="text-primary" />
          ) : (
            <SeverityIcon severity={failedCount(run) > 0 ? 'error' : 'success'} />
          )}
          <Button variant="text" align="start" className="min-w-0 flex-1 px-1.5" onClick={() => onOpen(run.runId)}>
            <span className="truncate">{run.title}</span>
            <span className="truncate font-normal text-muted tabular-nums">{progressText(t, run)}</span>
          </Button>
          {!run.running && (
            <IconButton size="sm" label={t('common:actions.close')} onClick={() => dismissRun(run.runId)}>
              <CloseIcon className="size-3.5" />
            </IconButton>
          )}
        </li>
      ))}
    </ul>
  )
}
