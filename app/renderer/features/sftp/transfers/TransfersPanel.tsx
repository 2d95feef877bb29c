import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { XferBulkResult } from '#contract/ipc/views/transfers'
import { Button } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { CloseIcon } from '../../../kit/icons.tsx'
import { holdToastRightInset, toast } from '../../../kit/layers/toast.ts'
import { captionClass, sectionTitleClass } from '../../../kit/styles.ts'
import {
  TRANSFERS_PANEL_ID,
  isFinished,
  isRunning,
  setTransfersPanelOpen,
  transfers,
  useTransfersPanel,
  useTransfersStore,
  useUnfinishedStore,
} from '../../../workspace/files/transfers.ts'
import { reportFailure } from '../failures.ts'
import { type RevealProps, TransferCard } from './TransferCard.tsx'
import { useTransferCount } from './TransfersToggle.tsx'
import { UnfinishedCard } from './UnfinishedCard.tsx'

/** Takes a third of its column, at the bottom. */
export function TransfersPanel(props: RevealProps) {
  const { t } = useTranslation('sftp')
  const isOpen = useTransfersPanel(({ open }) => open)
  // An error toast must not cover the Retry button.
  useEffect(() => (isOpen ? holdToastRightInset('11.5rem') : undefined), [isOpen])
  if (!isOpen) return null
  return (
    <section
      id={TRANSFERS_PANEL_ID}
      aria-label={t('transfers.title')}
      className="flex h-1/3 max-h-80 min-h-40 shrink-0 flex-col border-t bg-background"
    >
      <Header />
      <Cards {...props} />
    </section>
  )
}

function Header() {
  const { t } = useTranslation(['sftp', 'common'])
  const running = useTransferCount(isRunning)
  const paused = useTransferCount(({ status }) => status === 'paused')
  const finished = useTransferCount(isFinished)
  const pauseAll = () => runBulk(transfers.pauseAll(), (count) => t('transfers.pauseAllFailed', { count }))
  const resumeAll = () => runBulk(transfers.resumeAll(), (count) => t('transfers.resumeAllFailed', { count }))
  return (
    <div className="flex shrink-0 flex-wrap items-center gap-x-3 gap-y-1 py-1.5 pr-2 pl-3">
      <h2 className={sectionTitleClass}>{t('transfers.title')}</h2>
      {running > 0 && <span className="text-sm text-muted">{t('transfers.running', { count: running })}</span>}
      {paused > 0 && <span className="text-sm text-muted">{t('transfers.pausedCount', { count: paused })}</span>}
      <div className="ml-auto flex gap-1">
        {running > 0 && (
          <Button size="sm" onClick={pauseAll}>
            {t('transfers.pauseAll')}
          </Button>
        )}
        {paused > 0 && (
          <Button size="sm" onClick={resumeAll}>
            {t('transfers.resumeAll')}
          </Button>
        )}
        <Button size="sm" disabled={finished === 0} onClick={() => transfers.clearFinished()}>
          {t('transfers.clearFinished')}
        </Button>
        <IconButton size="sm" label={t('common:actions.close')} onClick={() => setTransfersPanelOpen(false)}>
          <CloseIcon />
        </IconButton>
      </div>
    </div>
  )
}

function Cards(props: RevealProps) {
  const { t } = useTranslation('sftp')
  const order = useTransfersStore((store) => store.order)
  const unfinished = useUnfinishedStore(({ list }) => list)
  const queue = useRef<HTMLUListElement>(null)
  const newest = order.at(-1)
  useEffect(() => {
    queue.current?.lastElementChild?.scrollIntoView({ block: 'nearest' })
  }, [newest])

  if (order.length === 0 && unfinished.length === 0)
    return <EmptyState title={t('transfers.emptyTitle')} description={t('transfers.empty')} />
  return (
    <div className="@container flex min-h-0 scroll-pb-2 flex-col gap-3 overflow-y-auto px-2 pb-2">
      <ul ref={queue} className="flex flex-col gap-1 empty:hidden">
        {order.map((xferId) => (
          <TransferCard key={xferId} xferId={xferId} {...props} />
        ))}
      </ul>
      {unfinished.length > 0 && (
        <section aria-label={t('transfers.unfinished.title')}>
          <h3 className={`${captionClass} px-1`}>{t('transfers.unfinished.title')}</h3>
          <p className="px-1 pb-1.5 text-sm text-muted">{t('transfers.unfinished.hint')}</p>
          <ul className="flex flex-col gap-1">
            {unfinished.map((item) => (
              <UnfinishedCard key={item.id} item={item} />
            ))}
          </ul>
        </section>
      )}
    </div>
  )
}

function runBulk(request: Promise<XferBulkResult>, failureTitle: (count: number) => string): void {
  request.then(
    ({ failed, error }) => {
      if (error) reportFailure(failureTitle(failed), error)
      else if (failed > 0) toast({ title: failureTitle(failed), variant: 'error' })
    },
    (error: unknown) => reportFailure(failureTitle(1), error),
  )
}
