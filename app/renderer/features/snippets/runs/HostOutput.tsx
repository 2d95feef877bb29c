import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { terminalText } from '#core-model/terminal/terminal-text'
import { invoke } from '../../../bridge.ts'
import { copyText } from '../../../kit/clipboard.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { ChevronIcon } from '../../../kit/icons.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { codeClass } from '../../../kit/styles.ts'
import type { RunHost } from './progress.ts'

interface HostOutputProps {
  run: FleetRunView
  host: RunHost
  onBack: () => void
  onClose: () => void
}

/** The complete output of one host. Control sequences are interpreted, not shown. */
export function HostOutput({ run, host, onBack, onClose }: HostOutputProps) {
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
