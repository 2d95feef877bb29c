import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { sectionTitleClass } from '../../../kit/styles.ts'
import { useIsAppBlocked } from '../../../state/lock.ts'
import { useIsReachChecked, useReachability } from '../reach/reachability.ts'
import type { LiveState } from '../screen/live-sessions.ts'
import { StatusFigures } from './StatusFigures.tsx'

const READ_EVERY_MS = 60_000

/** Uses an existing connection. Only Refresh may log in. */
export function HostStatusCard({ hostId, live, now }: { hostId: string; live: LiveState | undefined; now: number }) {
  const { t } = useTranslation('hosts')
  const client = useQueryClient()
  const isBlocked = useIsAppBlocked()
  const queryKey = ['hosts.status', hostId, live ?? 'none']
  const read = useQuery({
    queryKey,
    queryFn: () => invoke('hosts.status', { hostId }),
    enabled: !isBlocked,
    refetchInterval: ({ state }) => state.status === 'success' && state.data?.state === 'ok' && READ_EVERY_MS,
  })
  const refresh = useSubmit(true, async () =>
    client.setQueryData(queryKey, await invoke('hosts.status', { hostId, connect: true })),
  )
  const answer = read.isError ? undefined : read.data
  const reach = useReachability(hostId, useIsReachChecked())?.state
  const isUp = live === 'connected' || answer?.state === 'ok' || reach === 'up'

  return (
    <section aria-label={t('status.title')} className="flex flex-col gap-2.5 rounded-lg border bg-surface p-3 pt-2">
      <div className="flex items-center gap-3">
        <h3 className={sectionTitleClass}>{t('status.title')}</h3>
        {isUp ? (
          <StateDot tone="on" label={t('status.up')} />
        ) : reach === 'down' ? (
          <StateDot tone="error" label={t('status.down')} />
        ) : (
          <StateDot tone="off" label={t('status.upUnknown')} />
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
