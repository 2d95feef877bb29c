import { useMutation } from '@tanstack/react-query'
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { UnfinishedXfer, XferBulkResult, XferPlaceView } from '#contract/ipc/views/transfers'
import { formatBytes, formatEta, formatRate } from '../../../format/bytes.ts'
import { reasonText } from '../../../format/connect.ts'
import { shownName } from '#core-model/text/shown-name'
import { i18n } from '../../../i18n/i18n.ts'
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'
import { Disclosure } from '../../../kit/controls/Disclosure.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { ProgressBar } from '../../../kit/display/ProgressBar.tsx'
import { CloseIcon } from '../../../kit/icons.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { holdToastRightInset, toast } from '../../../kit/layers/toast.ts'
import { VirtualList, type VirtualListHandle } from '../../../kit/screens/VirtualList.tsx'
import { captionClass, sectionTitleClass } from '../../../kit/styles.ts'
import { ignoreFailure } from '../../../state/subscriptions.ts'
import {
  type FsTarget,
  TRANSFERS_PANEL_ID,
  type TransferItem,
  isActive,
  isFinished,
  isRunning,
  setTransfersPanelOpen,
  transfers,
  useTransfersPanel,
  useTransfersStore,
  useUnfinishedStore,
} from '../../../workspace/files/transfers.ts'
import { reportFailure } from '../failures.ts'
import { directionOf, failureText, firstName, successNote, transferName } from './transfer-texts.ts'
import { useTransferCount } from './TransfersToggle.tsx'

/** The height of a card in a wide panel. Others are measured. */
const CARD_PX = 66

/** Takes a third of its column, at the bottom. Without connected files beside it, no folder can be shown. */
export function TransfersPanel({ canReveal = () => false, onReveal = () => {} }: Partial<RevealProps>) {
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
      <Cards canReveal={canReveal} onReveal={onReveal} />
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

type Row = string | UnfinishedXfer | null

/** The queue, and below their heading the unfinished transfers. */
function Cards(props: RevealProps) {
  const { t } = useTranslation('sftp')
  const order = useTransfersStore((store) => store.order)
  const unfinished = useUnfinishedStore(({ list }) => list)
  const list = useRef<VirtualListHandle>(null)
  const rows = useMemo<Row[]>(
    () => [...order, ...(unfinished.length > 0 ? [null, ...unfinished] : [])],
    [order, unfinished],
  )
  const last = order.length - 1
  const newest = order[last]
  useEffect(() => {
    if (newest !== undefined) list.current?.scrollToIndex(last)
  }, [newest, last])

  return (
    <VirtualList
      ref={list}
      role="list"
      aria-label={t('transfers.title')}
      items={rows}
      estimateSize={CARD_PX}
      getKey={keyOf}
      inset={4}
      className="@container flex-1 px-2"
      empty={<EmptyState title={t('transfers.emptyTitle')} description={t('transfers.empty')} />}
      renderItem={(row) =>
        typeof row === 'string' ? (
          <TransferCard xferId={row} {...props} />
        ) : row ? (
          <UnfinishedCard item={row} />
        ) : (
          <div role="listitem" className="px-1 pt-2 pb-1.5">
            <h3 className={captionClass}>{t('transfers.unfinished.title')}</h3>
            <p className="text-sm text-muted">{t('transfers.unfinished.hint')}</p>
          </div>
        )
      }
    />
  )
}

const keyOf = (row: Row): string => (typeof row === 'string' ? row : (row?.id ?? 'unfinished'))

function runBulk(request: Promise<XferBulkResult>, failureTitle: (count: number) => string): void {
  request.then(
    ({ failed, error }) => {
      if (error) reportFailure(failureTitle(failed), error)
      else if (failed > 0) toast({ title: failureTitle(failed), variant: 'error' })
    },
    (error: unknown) => reportFailure(failureTitle(1), error),
  )
}

interface RevealProps {
  canReveal: (item: TransferItem) => boolean
  onReveal: (item: TransferItem) => void
}

const TONES = {
  queued: { badge: 'neutral', bar: 'primary' },
  running: { badge: 'primary', bar: 'primary' },
  paused: { badge: 'warning', bar: 'muted' },
  ok: { badge: 'neutral', bar: 'primary' },
  cancelled: { badge: 'neutral', bar: 'muted' },
  failed: { badge: 'danger', bar: 'danger' },
} as const

/** Subscribes to its own item, so that a progress event renders one card. */
function TransferCard({ xferId, ...reveal }: RevealProps & { xferId: string }) {
  const { t } = useTranslation('sftp')
  const item = useTransfersStore(({ items }) => items[xferId])
  if (!item) return null
  const { src, dst, status, verified } = item
  const note = successNote(item)
  return (
    <Card
      heading={
        <>
          <Badge tone="neutral">{t(`transfers.direction.${directionOf(item)}`)}</Badge>
          <span className="truncate font-medium">{transferName(src.paths)}</span>
          <Badge tone={TONES[status].badge}>{t(`transfers.status.${status}`)}</Badge>
        </>
      }
      route={{
        from: placeLabel(src),
        to: placeLabel(dst),
        dir: dst.dir,
        hint: `${src.paths[0]} → ${dst.dir}`,
      }}
      actions={<Actions item={item} {...reveal} />}
    >
      <ProgressBar
        value={progressPercent(item)}
        tone={TONES[status].bar}
        label={t('transfers.progressLabel', { name: firstName(src.paths) })}
      />
      <p className="flex flex-wrap justify-between gap-x-3">
        <span>
          {formatBytes(item.bytesDone)} / {formatBytes(item.totalBytes)} · {item.filesDone}/{item.totalFiles}
        </span>
        {status === 'running' && (
          <span>
            {formatRate(item.rateBps)} · {t('transfers.eta', { eta: formatEta(item.etaMs) })}
          </span>
        )}
      </p>
      {status === 'paused' && <p>{t(item.isCutOff ? 'transfers.cutOffNote' : 'transfers.pausedNote')}</p>}
      {status === 'ok' && verified && (
        <p>{t(`transfers.${item.verifyAll ? 'verifiedAll' : 'verified'}.${verified}`)}</p>
      )}
      {note && <p>{note}</p>}
      {status === 'failed' && <ErrorText>{failureText(item)}</ErrorText>}
      {/* The error of a failed transfer names a single one already. */}
      {item.leftOut && (item.leftOut.count > 1 || status === 'cancelled') && <LeftOutFiles {...item.leftOut} />}
    </Card>
  )
}

function LeftOutFiles({ count, files }: NonNullable<TransferItem['leftOut']>) {
  const { t } = useTranslation('sftp')
  return (
    <Disclosure title={t('transfers.leftOutTitle')}>
      <p>{t('transfers.leftOutHint')}</p>
      <ul className="max-h-40 overflow-y-auto wrap-anywhere">
        {files.map(({ path, error }) => (
          <li key={path}>
            {path}: {reasonText(error)}
          </li>
        ))}
        {count > files.length && <li>{t('transfers.leftOutMore', { count: count - files.length })}</li>}
      </ul>
    </Disclosure>
  )
}

function Actions({ item, canReveal, onReveal }: RevealProps & { item: TransferItem }) {
  const { t } = useTranslation('sftp')
  const { xferId, status } = item
  return (
    <>
      {isActive(item) && (
        <Button size="sm" onClick={() => ignoreFailure(transfers.cancel(xferId))}>
          {t('transfers.cancel')}
        </Button>
      )}
      {/* A single button whose action changes, so that it keeps the focus. */}
      {status !== 'ok' && (
        <StepButton xferId={xferId} step={isRunning(item) ? 'pause' : status === 'paused' ? 'resume' : 'retry'} />
      )}
      {status === 'ok' && canReveal(item) && (
        <Button size="sm" onClick={() => onReveal(item)}>
          {t('transfers.reveal')}
        </Button>
      )}
    </>
  )
}

function StepButton({ xferId, step }: { xferId: string; step: 'pause' | 'resume' | 'retry' }) {
  const { t } = useTranslation('sftp')
  return (
    <RequestButton
      variant={step === 'pause' ? 'secondary' : 'primary'}
      request={() => transfers[step](xferId)}
      failureTitle={t(`transfers.${step}Failed`)}
    >
      {t(`transfers.${step}`)}
    </RequestButton>
  )
}

function placeLabel({ target, label }: { target: FsTarget; label?: string | undefined }): string {
  return target.kind === 'local' ? i18n.t('sftp:target.local') : label || i18n.t('sftp:transfers.server')
}

function progressPercent({ bytesDone, totalBytes, status }: TransferItem): number {
  if (totalBytes === 0) return status === 'ok' ? 100 : 0
  return Math.min(100, Math.round((bytesDone / totalBytes) * 100))
}

function UnfinishedCard({ item }: { item: UnfinishedXfer }) {
  const { t } = useTranslation('sftp')
  const [isAsking, setAsking] = useState(false)
  const { id, src, dst, isGivenUp, ageDays } = item
  const label = (place: XferPlaceView) =>
    place.kind === 'local' ? t('target.local') : place.label || t('transfers.server')

  function discard(): void {
    setAsking(false)
    transfers
      .discardUnfinished(id)
      .catch((error: unknown) => reportFailure(t('transfers.unfinished.discardFailed'), error))
  }

  return (
    <Card
      heading={
        <>
          <Badge tone="warning">{t('transfers.unfinished.badge')}</Badge>
          <span className="truncate font-medium">{transferName(src.paths)}</span>
        </>
      }
      route={{ from: label(src.place), to: label(dst.place), dir: dst.dir, hint: `${src.paths[0]} → ${dst.dir}` }}
      actions={
        <>
          <Button size="sm" variant="caution" onClick={() => setAsking(true)}>
            {t('transfers.unfinished.discard')}
          </Button>
          {!isGivenUp && (
            <RequestButton
              variant="primary"
              request={() => transfers.resumeUnfinished(id)}
              failureTitle={t('transfers.resumeFailed')}
            >
              {t('transfers.resume')}
            </RequestButton>
          )}
        </>
      }
    >
      <p>
        {/* Nothing was counted if it was cut off at its beginning. */}
        {item.totalBytes > 0 && `${formatBytes(item.bytesDone)} / ${formatBytes(item.totalBytes)} · `}
        {ageDays === 0 ? t('transfers.unfinished.today') : t('transfers.unfinished.age', { count: ageDays })}
      </p>
      {isGivenUp && <p>{t('transfers.unfinished.givenUp')}</p>}
      <ConfirmDialog
        open={isAsking}
        destructive
        title={t('transfers.unfinished.discardTitle', { name: firstName(src.paths) })}
        description={t('transfers.unfinished.discardBody')}
        confirmLabel={t('transfers.unfinished.discard')}
        onConfirm={discard}
        onCancel={() => setAsking(false)}
      />
    </Card>
  )
}

interface CardProps {
  heading: ReactNode
  route: { from: string; to: string; dir: string; hint: string }
  children: ReactNode
  actions: ReactNode
}

/** The frame of a queued or unfinished transfer. In a wide panel, its parts are side by side. */
function Card({ heading, route: { from, to, dir, hint }, children, actions }: CardProps) {
  return (
    <div className="pb-1" role="listitem">
      <div className="grid items-center gap-x-5 gap-y-1.5 rounded-lg border bg-surface px-3 py-2 @xl:grid-cols-[minmax(0,1fr)_minmax(0,1fr)_minmax(9rem,auto)]">
        <div className="flex min-w-0 flex-col gap-1">
          <div className="flex items-center gap-2">{heading}</div>
          <p title={shownName(hint)} className="truncate text-sm text-muted">
            {from} → {to}: {shownName(dir)}
          </p>
        </div>
        <div className="flex min-w-0 flex-col gap-1.5 text-sm text-muted tabular-nums">{children}</div>
        <div className="flex justify-end gap-1">{actions}</div>
      </div>
    </div>
  )
}

interface RequestButtonProps extends ButtonProps {
  request: () => Promise<unknown>
  failureTitle: string
}

/** Ignores further clicks while its request runs, which would start the transfer twice. */
function RequestButton({ request, failureTitle, ...button }: RequestButtonProps) {
  const { mutate, isPending } = useMutation({
    mutationFn: request,
    onError: (error) => reportFailure(failureTitle, error),
  })
  return <Button size="sm" busy={isPending} onClick={() => mutate()} {...button} />
}
