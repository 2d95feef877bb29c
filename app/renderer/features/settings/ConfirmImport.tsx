/*
 * Shows what an import would bring and passes back one answer. FileExtras reports ticks into the
 * state held here, and confirming hands them over, while cancelling hands over undefined.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { QueuedProps } from '../../frame/registry.ts'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { FileExtras } from './FileExtras.tsx'
import { HostNames } from './HostNames.tsx'
import { Warnings } from './Warnings.tsx'

/** Names what an import in one step brings, and asks whom it may be shared with and what else is allowed. */
export function ConfirmImport({
  hosts = [],
  warnings = [],
  extras,
  isOnlyExtras,
  sharing,
  answer,
  close,
}: QueuedProps<'confirmImport'>) {
  const { t } = useTranslation(['settings', 'hosts'])
  const [allowed, setAllowed] = useState<string[]>([])
  // False without hosts, which leaves the dialog without a description instead of saying that
  // there are 0.
  const found = hosts.length > 0 && t('backups.hosts', { count: hosts.length })

  // An empty array means go ahead without extras, and undefined means cancelled, so the receiver
  // must not treat the two alike.
  function finish(result: string[] | undefined) {
    close()
    answer(result)
  }

  // If the file holds only extras, confirming stays disabled until one is ticked, as nothing would
  // be imported otherwise.
  return (
    <ConfirmDialog
      open
      title={sharing ? t('hosts:confirm.shareTitle', { vault: sharing.vaultName }) : t('importExport.confirmTitle')}
      description={sharing ? t('importExport.confirmShared', { count: sharing.count }) : found}
      confirmLabel={t('importExport.commit')}
      startsOnConfirm={!sharing && !isOnlyExtras}
      confirmDisabled={isOnlyExtras && allowed.length === 0}
      onConfirm={() => finish(allowed)}
      onCancel={() => finish(undefined)}
    >
      <HostNames hosts={hosts} />
      <Warnings label={t('importExport.warnings')} warnings={warnings} />
      {extras.length > 0 && <FileExtras extras={extras} allowed={allowed} onChange={setAllowed} />}
    </ConfirmDialog>
  )
}
