import { useTranslation } from 'react-i18next'
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import {
  TRANSFERS_PANEL_ID,
  type TransferItem,
  isRunning,
  setTransfersPanelOpen,
  useTransfersPanel,
  useTransfersStore,
} from '../../../workspace/files/transfers.ts'

export const useTransferCount = (counts: (item: TransferItem) => boolean): number =>
  useTransfersStore(({ items }) => Object.values(items).filter(counts).length)

export function TransfersToggle({ size }: Pick<ButtonProps, 'size'>) {
  const { t } = useTranslation('sftp')
  const isOpen = useTransfersPanel(({ open }) => open)
  const count = useTransferCount(isRunning)
  return (
    <Button
      size={size}
      aria-expanded={isOpen}
      aria-controls={TRANSFERS_PANEL_ID}
      onClick={() => setTransfersPanelOpen(!isOpen)}
    >
      {t('transfers.title')}
      {count > 0 && <Badge>{t('transfers.running', { count })}</Badge>}
    </Button>
  )
}
