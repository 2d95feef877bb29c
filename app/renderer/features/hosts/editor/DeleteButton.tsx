import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'

export function DeleteButton({ title, label, onConfirm }: { title: string; label: string; onConfirm: () => unknown }) {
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
          setAsking(false)
          onConfirm()
        }}
      />
    </>
  )
}
