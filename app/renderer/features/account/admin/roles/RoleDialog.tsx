/*
 * Edits a role's name and permissions in a draft and hands the result to `onSave`. The permissions
 * are kept in the order of `ALL_PERMS`, which makes the draft comparable with the stored role.
 * Saving is blocked while the draft adds a signing permission to a role with unverified holders. A
 * submit first runs the form validation, then `onSave`, and closes the dialog only once that has
 * succeeded.
 */
import { useTranslation } from 'react-i18next'
import type { TeamRoleView } from '#core-model/account/team-views'
import { ALL_PERMS, type Permission, SIGNING_PERMS } from '#core-model/account/team-permissions'
import { Checkbox } from '../../../../kit/controls/Checkbox.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { useDraft } from '../../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { ROLE_NAME_MAX, roleName } from './role-name.ts'

export interface RoleDialogProps {
  /** Undefined to create a new role. */
  role?: TeamRoleView
  /** Names of members with this role whose safety number is not verified on this device. */
  unverifiedHolders: readonly string[]
  /**
   * Gets the name as returned by `roleName`, not as typed. It should reject on failure, since the
   * dialog closes as soon as the promise resolves.
   */
  onSave: (name: string, perms: Permission[]) => Promise<unknown>
  onClose: () => void
}

export function RoleDialog({ role, unverifiedHolders, onSave, onClose }: RoleDialogProps) {
  const { t } = useTranslation('teamPolicy')
  const form = useFormValidation()
  // The permissions the role has now, in `ALL_PERMS` order; empty for a new role. It is the
  // baseline for both the unsaved-changes check and the signing check.
  const held = ALL_PERMS.filter((permission) => role?.perms.includes(permission))
  const { values, change, bind } = useDraft({ name: role?.name ?? '', perms: held })
  // Sorts the draft again after each toggle. With an order of A, B, C, ticking C and then A gives
  // [A, C]. Without this, unticking a permission and ticking it again could leave another order,
  // and the joined comparison for `dirty` would report a change.
  const perms = ALL_PERMS.filter((permission) => values.perms.includes(permission))
  const name = roleName(values.name)
  const errors = { name: name === undefined && t('roles.nameInvalid', { max: ROLE_NAME_MAX }) }
  // Only newly added signing permissions count. A role that already has one can still be renamed
  // or reduced while some of its holders are unverified, and unticking the added permission lifts
  // the block.
  const isBlocked =
    unverifiedHolders.length > 0 &&
    SIGNING_PERMS.some((permission) => perms.includes(permission) && !held.includes(permission))
  const { submit, isBusy, error } = useSubmit(name !== undefined && !isBlocked, async () => {
    // Narrows the type for `onSave`; the condition given to `useSubmit` does not do that inside
    // this callback.
    if (name === undefined) return
    await onSave(name, perms)
    // Not reached if `onSave` rejects, so the dialog stays open with the draft intact.
    onClose()
  })

  // Appends at the end without regard to order, because `perms` is put in order again on the next
  // render.
  const toggle = (permission: Permission, isHeld: boolean) =>
    change({ perms: isHeld ? [...perms, permission] : perms.filter((other) => other !== permission) })
  return (
    <FormDialog
      open
      title={role ? t('roles.editTitle', { role: role.name }) : t('roles.newTitle')}
      description={t('roles.dialogBody')}
      submitLabel={t(role ? 'roles.saveRole' : 'roles.create')}
      submitDisabled={isBlocked}
      busy={isBusy}
      error={error}
      dirty={values.name !== (role?.name ?? '') || perms.join() !== held.join()}
      onSubmit={() => form.submit(errors, ['name']) && submit()}
      onOpenChange={onClose}
    >
      <TextField
        {...bind('name')}
        {...form.field('name', errors.name)}
        autoFocus
        required
        label={t('roles.name')}
        help="teamAdmin.roleName"
      />
      <fieldset {...helpScope} className="relative flex flex-col gap-2">
        <legend className="mb-2 flex items-center gap-1 text-sm font-medium">
          {t('roles.perms')}
          <InfoTip help="teamAdmin.perms" />
        </legend>
        {ALL_PERMS.map((permission) => (
          <Checkbox
            key={permission}
            label={t(`perms.${permission}`)}
            checked={perms.includes(permission)}
            onCheckedChange={(isHeld) => toggle(permission, isHeld)}
          />
        ))}
      </fieldset>
      {isBlocked && <ErrorText>{t('roles.holdersUnverified', { names: unverifiedHolders.join(', ') })}</ErrorText>}
    </FormDialog>
  )
}
