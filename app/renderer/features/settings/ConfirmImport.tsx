import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { QueuedProps } from '../../frame/registry.ts'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { FileExtras } from './FileExtras.tsx'

/** Asks before an import in one step that shares hosts with others, or brings more than records. */
export function ConfirmImport({ extras, sharing, answer, close }: QueuedProps<'confirmImport'>) {
  const { t } = useTranslation(['settings', 'hosts'])
  const [allowed, setAllowed] = useState<string[]>([])

  function finish(result: string[] | undefined) {
    close()
    answer(result)
  }

  return (
    <ConfirmDialog
      open
      title={sharing ? t('hosts:confirm.shareTitle', { vault: sharing.vaultName }) : t('importExport.confirmTitle')}
      description={sharing && t('importExport.confirmShared', { count: sharing.count })}
      confirmLabel={t('importExport.commit')}
      onConfirm={() => finish(allowed)}
      onCancel={() => finish(undefined)}
    >
      {extras.length > 0 && <FileExtras extras={extras} allowed={allowed} onChange={setAllowed} />}
    </ConfirmDialog>
  )
}
