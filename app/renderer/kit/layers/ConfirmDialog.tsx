import { type ReactNode, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../controls/Button.tsx'
import { DialogFrame } from './DialogFrame.tsx'

export interface ConfirmDialogProps {
  /** The caller turns it off, after either answer. */
  open: boolean
  title: ReactNode
  description?: ReactNode
  children?: ReactNode
  confirmLabel?: string
  cancelLabel?: string
  destructive?: boolean
  confirmDisabled?: boolean
  busy?: boolean
  onConfirm: () => void
  /** Every other way out. */
  onCancel: () => void
}

export function ConfirmDialog(props: ConfirmDialogProps) {
  const { open, confirmLabel, cancelLabel, destructive, confirmDisabled, busy, onConfirm, onCancel, ...texts } = props
  const { t } = useTranslation()
  const cancel = useRef<HTMLButtonElement>(null)
  if (!open) return null
  return (
    <DialogFrame
      {...texts}
      safeChoice={cancel}
      onDismiss={onCancel}
      footer={
        <>
          <Button ref={cancel} onClick={() => onCancel()}>
            {cancelLabel ?? t('actions.cancel')}
          </Button>
          <Button
            variant={destructive ? 'danger' : 'primary'}
            disabled={confirmDisabled}
            busy={busy}
            onClick={() => onConfirm()}
          >
            {confirmLabel ?? t('actions.confirm')}
          </Button>
        </>
      }
    />
  )
}
