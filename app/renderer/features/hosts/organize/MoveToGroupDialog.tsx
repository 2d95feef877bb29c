/*
 * Lets the user pick a group for the given hosts and hands the choice to onMove, which does the
 * actual moving. Target groups are requested for a vault only if all hosts share one; otherwise a
 * hint is shown under the field.
 */
import { useTranslation } from 'react-i18next'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { vaultIdsOf } from '../screen/rights.ts'
import { HiddenHosts } from './Confirmations.tsx'
import { TOP_LEVEL, useTargetGroups } from './target-groups.ts'

export function MoveToGroupDialog({ hosts, hidden, library, onMove, onClose }: HostsDialogProps<'moveToGroup'>) {
  const { t } = useTranslation('hosts')
  const vaultIds = vaultIdsOf(hosts)
  const isOneVault = vaultIds.length === 1
  const groups = useTargetGroups(isOneVault ? vaultIds[0] : undefined)
  const form = useForm({
    values: { target: TOP_LEVEL },
    submit({ target }) {
      onClose()
      // The dialog closes first and does not wait for the move. TOP_LEVEL finds no group in the
      // index and becomes null. A group that has vanished would become null too, so the submit
      // button is disabled in that case to prevent an unintended move to the top level.
      onMove(hosts, library.index.byId.get(target) ?? null)
    },
  })
  const { target } = form.values
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('move.title', { count: hosts.length })}
      submitLabel={t('move.submit')}
      submitDisabled={target !== TOP_LEVEL && !library.index.byId.has(target)}
      {...form.dialog}
    >
      <HiddenHosts hosts={hosts} hidden={hidden} />
      <Field
        label={t('move.target')}
        htmlFor="move-group"
        help="hostMove.group"
        hint={!isOneVault && t('move.onlySameVault')}
      >
        <Combobox
          id="move-group"
          options={[{ value: TOP_LEVEL, label: t('editor.noGroup') }, ...groups]}
          {...form.bind('target')}
        />
      </Field>
    </FormDialog>
  )
}
