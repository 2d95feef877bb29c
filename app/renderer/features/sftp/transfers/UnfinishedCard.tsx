import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { UnfinishedXfer, XferPlaceView } from '#contract/ipc/views/transfers'
import { formatBytes } from '../../../format/bytes.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { transfers } from '../../../workspace/files/transfers.ts'
import { reportFailure } from '../failures.ts'
import { Card, RequestButton } from './Card.tsx'
import { firstName, transferName } from './present.ts'

export function UnfinishedCard({ item }: { item: UnfinishedXfer }) {
  const { t } = useTranslation('sftp')
  const [isAsking, setAsking] = useState(false)
  const { id, src, dst, partPath, ageDays } = item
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
      route={{ from: label(src.place), to: label(dst.place), dir: dst.dir, hint: partPath }}
      actions={
        <>
          <Button size="sm" variant="caution" onClick={() => setAsking(true)}>
            {t('transfers.unfinished.discard')}
          </Button>
          <RequestButton
            variant="primary"
            request={() => transfers.resumeUnfinished(id)}
            failureTitle={t('transfers.resumeFailed')}
          >
            {t('transfers.resume')}
          </RequestButton>
        </>
      }
    >
      {formatBytes(item.bytesDone)} / {formatBytes(item.totalBytes)} ·{' '}
      {ageDays === 0 ? t('transfers.unfinished.today') : t('transfers.unfinished.age', { count: ageDays })}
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
