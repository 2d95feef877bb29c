import { useTranslation } from 'react-i18next'
import { formatBytes, formatEta, formatRate } from '../../../format/bytes.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { ProgressBar } from '../../../kit/display/ProgressBar.tsx'
import { ignoreFailure } from '../../../state/subscriptions.ts'
import {
  type TransferItem,
  isActive,
  isRunning,
  transfers,
  useTransfersStore,
} from '../../../workspace/files/transfers.ts'
import { Card, RequestButton } from './Card.tsx'
import {
  directionOf,
  failureText,
  firstName,
  placeLabel,
  progressPercent,
  skippedNote,
  transferName,
} from './present.ts'

export interface RevealProps {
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
export function TransferCard({ xferId, ...reveal }: RevealProps & { xferId: string }) {
  const { t } = useTranslation('sftp')
  const item = useTransfersStore(({ items }) => items[xferId])
  if (!item) return null
  const { src, dst, status, verified } = item
  const skipped = skippedNote(item)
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
        from: placeLabel(src.target),
        to: placeLabel(dst.target),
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
      {status === 'paused' && <p>{t('transfers.pausedNote')}</p>}
      {status === 'ok' && verified && (
        <p>{t(`transfers.${item.verifyAll ? 'verifiedAll' : 'verified'}.${verified}`)}</p>
      )}
      {skipped && <p>{skipped}</p>}
      {status === 'failed' && <ErrorText>{failureText(item)}</ErrorText>}
    </Card>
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
