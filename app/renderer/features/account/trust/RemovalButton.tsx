import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { useBackup } from '../ownership/backup.tsx'
import { useStepUp } from '../teams/step-up.tsx'
import { type TrustAction, useTrustAction } from './trust-action.ts'

interface RemovalButtonProps extends TrustAction {
  label: string
  /** Says what will be deleted, in case the server has merely lost it. */
  question: { title: string; description: string }
  /** The vaults that can be saved first, and the name of the file. */
  backup?: { name: string; vaultIds: readonly string[] }
  'aria-describedby'?: string
}

export function RemovalButton(props: RemovalButtonProps) {
  const [isAsking, setAsking] = useState(false)
  return (
    <>
      <Button size="sm" variant="caution" aria-describedby={props['aria-describedby']} onClick={() => setAsking(true)}>
        {props.label}
      </Button>
      {isAsking && <RemovalDialog {...props} onClose={() => setAsking(false)} />}
    </>
  )
}

function RemovalDialog({ label, question, backup, onClose, ...action }: RemovalButtonProps & { onClose: () => void }) {
  const { t } = useTranslation('account')
  const { section, isBusy: isSaving } = useBackup({
    name: backup?.name ?? '',
    vaultIds: backup?.vaultIds ?? [],
    title: t('trust.backupFirst'),
    description: t('trust.backupBody'),
  })
  const stepUp = useStepUp()
  const { submit, isBusy } = useTrustAction({
    ...action,
    async request() {
      // The server may have the vault after all, and then wants the person's identity confirmed.
      await stepUp.run(action.request)
      onClose()
    },
  })
  return (
    <>
      <ConfirmDialog
        open
        destructive
        {...question}
        confirmLabel={label}
        confirmDisabled={isSaving}
        busy={isBusy}
        onConfirm={submit}
        onCancel={() => !isBusy && onClose()}
      >
        {section && (
          <fieldset disabled={isBusy} className="contents">
            {section}
          </fieldset>
        )}
      </ConfirmDialog>
      {stepUp.dialog}
    </>
  )
}
