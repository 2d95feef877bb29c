/*
 * Asks for confirmation before a connection is stopped, and leaves both outcomes to the callbacks
 * of its parent.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { Card } from './Card.tsx'

/**
 * Focus starts on the keep button, so pressing Enter straight away continues the connection
 * instead of stopping it.
 */
export function StopConfirmation({ onKeep, onStop }: { onKeep: () => void; onStop: () => void }) {
  const { t } = useTranslation('connect')
  return (
    <Card tone="danger" role="alertdialog" aria-label={t('cancel.confirmTitle')}>
      <div className="flex flex-wrap items-center justify-end gap-2">
        <div className="grow">
          <p className="font-semibold">{t('cancel.confirmTitle')}</p>
          <p className="text-sm text-muted">{t('cancel.confirmBody')}</p>
        </div>
        <Button size="sm" autoFocus onClick={onKeep}>
          {t('cancel.confirmKeep')}
        </Button>
        <Button size="sm" variant="danger" onClick={onStop}>
          {t('cancel.confirmStop')}
        </Button>
      </div>
    </Card>
  )
}
