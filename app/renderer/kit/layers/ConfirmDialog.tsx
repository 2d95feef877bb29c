import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../controls/Button.tsx'
import { DialogFrame } from './DialogFrame.tsx'
import { takesKeys } from './focus.ts'

export interface ConfirmDialogProps {
  /** The caller must set this to false after either answer. */
  open: boolean
  title: ReactNode
  description?: ReactNode
  children?: ReactNode
  confirmLabel?: string
  cancelLabel?: string
  destructive?: boolean
  confirmDisabled?: boolean
  busy?: boolean
  /** For a question in the middle of typing: the next key then presses no button. */
  startsOnContainer?: boolean
  /** For what the person has just asked for, and can undo: Enter then does it. */
  startsOnConfirm?: boolean
  onConfirm: () => void
  /** Called when the dialog is closed in any other way. */
  onCancel: () => void
}

export function ConfirmDialog({
  open,
  confirmLabel,
  cancelLabel,
  destructive,
  confirmDisabled,
  busy,
  startsOnConfirm,
  onConfirm,
  onCancel,
  ...texts
}: ConfirmDialogProps) {
  const { t } = useTranslation()
  if (!open) return null
  return (
    <DialogFrame
      {...texts}
      onDismiss={onCancel}
      footer={
        <>
          <Button {...(!startsOnConfirm && takesKeys)} onClick={() => onCancel()}>
            {cancelLabel ?? t('actions.cancel')}
          </Button>
          <Button
            {...(startsOnConfirm && takesKeys)}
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
