/*
 * Asks for a target vault and copies or moves the given snippet rows there. The vaults of the rows
 * go to `useTargetVaults`, which answers with the vaults to offer and with the reasons for the
 * notices above the field. Submitting sends the row ids and the target vault over the bridge and
 * closes the dialog once the call succeeds.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { Select } from '../../../kit/controls/Select.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { useTargetVaults } from '../../../state/target-vaults.ts'
import type { SnippetRow } from '../rows.ts'

interface CopyMoveDialogProps {
  rows: readonly SnippetRow[]
  mode: 'copy' | 'move'
  onClose: () => void
}

export function CopyMoveDialog({ rows, mode, onClose }: CopyMoveDialogProps) {
  const { t } = useTranslation(['snippets', 'hosts', 'teamPolicy'])
  const [choice, setChoice] = useState<string>()

  // Each source vault is passed once: rows in vaults A, A and B give [A, B].
  const sourceIds = [...new Set(rows.map(({ snippet }) => snippet.vaultId))]
  const { offered, block, isOnly } = useTargetVaults(sourceIds)
  // The choice is looked up in the current offer, so a chosen vault that is no longer offered
  // gives way to the first one. With no offer, `vault` is undefined and submitting is disabled.
  const vault = offered.find(({ id }) => id === choice) ?? offered[0]

  const { submit, isBusy, error } = useSubmit(vault !== undefined, async () => {
    // A move leaves out rows that are already in the target: with rows in A and B and target B,
    // just those of A are sent. A copy sends every row.
    const ids = rows.filter(({ snippet }) => mode === 'copy' || snippet.vaultId !== vault!.id).map(({ id }) => id)
    await invoke(`entities.${mode}`, { ids, targetVaultId: vault!.id })
    onClose()
  })

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t(`vault.${mode}Title`)}
      submitLabel={t(`hosts:moveCopy.${mode}`)}
      submitDisabled={!vault}
      busy={isBusy}
      error={error}
      onSubmit={submit}
    >
      {block && <Notice>{t('teamPolicy:copyOut.dialog', { team: block.teamName ?? '' })}</Notice>}
      {isOnly && <Notice>{t('hosts:moveCopy.noOtherVault')}</Notice>}
      <Field label={t('vault.targetVault')} htmlFor="snippet-vault" help="snippet.moveVault">
        <Select
          id="snippet-vault"
          value={vault?.id}
          disabled={offered.length === 0}
          options={offered.map(({ id, name }) => ({ value: id, label: name }))}
          onValueChange={setChoice}
        />
      </Field>
    </FormDialog>
  )
}
