/*
 * Puts a confirmation step between a caution button and the caller's handler. Whether the question
 * is open is local state, so the parent hears of a confirmed deletion and nothing else.
 */
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'

interface DeleteButtonProps {
  title: string
  label: string
  /** Notes in the question. */
  children: ReactNode
  /**
   * A returned promise is not awaited here, so the handler has to deal with its own failures.
   */
  onConfirm: () => unknown
}

export function DeleteButton({ title, label, children, onConfirm }: DeleteButtonProps) {
  const { t } = useTranslation('hosts')
  const [isAsking, setAsking] = useState(false)
  return (
    <>
      <Button variant="caution" className="self-start" onClick={() => setAsking(true)}>
        {t('editor.delete')}
      </Button>
      <ConfirmDialog
        open={isAsking}
        destructive
        title={title}
        description={t('editor.deleteDescription', { label })}
        confirmLabel={t('editor.delete')}
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          // The question closes first, so slow work in the handler runs without the dialog on
          // screen.
          setAsking(false)
          onConfirm()
        }}
      >
        {children}
      </ConfirmDialog>
    </>
  )
}
