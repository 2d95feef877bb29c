/*
 * Asks the person to approve a port forward before it starts. The dialog keeps no state: it turns
 * one approval into sentences, adds warnings for shared and exposed forwards, and hands the same
 * approval object back on confirm.
 */
import { useTranslation } from 'react-i18next'
import type { FwdApproval } from '#contract/ipc/views/forwards'
import { bracketAddress } from '#core-model/hosts/host-address'
import { Notice } from '../../kit/display/Notice.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'

export interface ApprovalDialogProps {
  approval: FwdApproval
  onConfirm: (approval: FwdApproval) => void
  onCancel: () => void
}

/** Shows only data from the approval, so that the person approves exactly what they read. */
export function ApprovalDialog({ approval, onConfirm, onCancel }: ApprovalDialogProps) {
  const { t } = useTranslation('forwarding')
  // The destination and its port can be absent, so they fall back to empty text and the sentences
  // are not given undefined values.
  const { kind, bindAddress, bindPort: port, destHost = '', destPort = '', vaultName, target } = approval
  const host = target?.label ?? t('approve.unknownHost')
  // One set of values serves both the description and the exposure warning, so the two cannot name
  // different ends. `host` falls back to a translated "unknown" label when the approval has no
  // target, and the paragraph with address and host keys is then left out.
  const ends = { bind: bracketAddress(bindAddress), port, host, dest: bracketAddress(destHost), destPort }
  return (
    <ConfirmDialog
      open
      title={t('approve.title')}
      description={t('approve.description')}
      confirmLabel={t('approve.confirm')}
      onConfirm={() => onConfirm(approval)}
      onCancel={onCancel}
    >
      <div className="flex flex-col gap-3 wrap-anywhere">
        {approval.shared && <p>{vaultName ? t('approve.shared', { vault: vaultName }) : t('approve.sharedUnknown')}</p>}
        <p>{t(`approve.what.${kind}`, ends)}</p>
        {approval.exposed && (
          <Notice tone="danger">
            {t(kind === 'remote' ? 'approve.exposed.remote' : 'approve.exposed.local', ends)}
          </Notice>
        )}
        {target && (
          <p className="text-sm text-muted select-text">
            {target.port === null
              ? t('approve.through', { host, address: target.address })
              : t('approve.throughPort', { host, address: target.address, port: target.port })}{' '}
            {target.hostKeys.length > 0
              ? t('approve.hostKeys', { keys: target.hostKeys.join(', ') })
              : t('approve.noHostKeys')}
          </p>
        )}
      </div>
    </ConfirmDialog>
  )
}
