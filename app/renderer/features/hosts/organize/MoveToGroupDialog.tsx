import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { vaultIdsOf } from '../screen/rights.ts'
import { TOP_LEVEL, useTargetGroups } from './target-groups.ts'

export function MoveToGroupDialog({ hosts, library, onMove, onClose }: HostsDialogProps<'moveToGroup'>) {
  const { t } = useTranslation('hosts')
  const [target, setTarget] = useState(TOP_LEVEL)
  const vaultIds = vaultIdsOf(hosts)
  const isOneVault = vaultIds.length === 1
  const groups = useTargetGroups(isOneVault ? vaultIds[0] : undefined)
  const group = library.index.byId.get(target)
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('move.title', { count: hosts.length })}
      submitLabel={t('move.submit')}
      submitDisabled={!group && target !== TOP_LEVEL}
      onSubmit={() => {
        onClose()
        onMove(group ?? null)
      }}
    >
      <Field
        label={t('move.target')}
        htmlFor="move-group"
        help="hostMove.group"
        hint={!isOneVault && t('move.onlySameVault')}
      >
        <Combobox
          id="move-group"
          value={target}
          options={[{ value: TOP_LEVEL, label: t('move.topLevel') }, ...groups]}
          onValueChange={setTarget}
        />
      </Field>
    </FormDialog>
  )
}
