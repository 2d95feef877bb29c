/*
 * Edits the permissions, and where supported the owner and group, of one or more entries at once.
 * The form is seeded from what the entries have in common, and the checkbox grid and the octal
 * field are two views of the same bits value, so a change in either shows in the other. On submit
 * the bits are split into a mode and a mask, and the ids are compared with their seeds before all
 * of it goes to onApply. The entries must not be empty.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { FsEntry } from '#core-model/files/fs-entry'
import { shownName } from '#core-model/text/shown-name'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { hasFolder } from '../pane/entries.ts'
import {
  type Bits,
  type PermissionChange,
  RIGHTS,
  ROLES,
  bitOf,
  changedId,
  commonId,
  isIdValid,
  isOctalValid,
  seedBits,
  setBit,
  typeOctal,
} from '../permissions.ts'

interface PermissionsDialogProps {
  entries: FsEntry[]
  /**
   * Hides the uid and gid fields when false; they then keep their seeds.
   */
  supportsOwner: boolean
  onApply: (change: PermissionChange) => void
  onClose: () => void
}

export function PermissionsDialog({ entries, supportsOwner, onApply, onClose }: PermissionsDialogProps) {
  const { t } = useTranslation('sftp')
  const id = useId()
  // Kept outside the form, because submitting compares the typed ids with them.
  const seeds = { uid: commonId(entries, 'uid'), gid: commonId(entries, 'gid') }
  // An id that is not shared starts as an empty field. The ?? keeps id 0, which is root on Unix,
  // as "0", where || would blank it. With no folder among the entries the recursive and only
  // controls are hidden, so false and "all" are what gets submitted.
  const form = useForm({
    values: {
      bits: seedBits(entries),
      recursive: false,
      only: 'all' as PermissionChange['only'],
      uid: String(seeds.uid ?? ''),
      gid: String(seeds.gid ?? ''),
    },
    // The bits are checked as a whole, and their error appears at the octal field through
    // form.check. False means no error.
    validate: ({ bits, uid, gid }) => ({
      bits: !isOctalValid(bits) && t('permissions.octalInvalid'),
      uid: !isIdValid(uid) && t('permissions.idInvalid'),
      gid: !isIdValid(gid) && t('permissions.idInvalid'),
    }),
    // The mask goes along with the mode, so that bits on which the entries differ need not be
    // forced to one value. changedId gets the seed to tell an edited id from one left alone.
    submit: ({ bits, recursive, only, uid, gid }) =>
      onApply({
        mode: bits.mode,
        mask: bits.mask,
        recursive,
        only,
        uid: changedId(uid, seeds.uid),
        gid: changedId(gid, seeds.gid),
      }),
  })
  // Taken from the form on each render, so the grid, the octal text and the checkbox follow each
  // change.
  const { bits, recursive, only } = form.values
  const count = entries.length

  return (
    <FormDialog
      open
      title={
        count === 1
          ? t('permissions.title', { name: shownName(entries[0]!.name) })
          : t('permissions.titleMany', { count })
      }
      submitLabel={t('permissions.apply')}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <div className="grid grid-cols-[2fr_1fr] items-start gap-6">
        <BitGrid bits={bits} onChange={(changed) => form.change({ bits: changed })} />
        <Field label={t('permissions.octal')} htmlFor={id} help="sftp.octal" {...form.check('bits')}>
          <Input
            id={id}
            inputMode="numeric"
            className="font-mono"
            placeholder={t('permissions.mixed')}
            value={bits.octal}
            onChange={({ target }) => form.change({ bits: typeOctal(bits, target.value) })}
          />
        </Field>
      </div>
      {count > 1 && <HelpText>{t('permissions.mixedNote')}</HelpText>}
      {hasFolder(entries) && (
        <>
          <Checkbox
            label={count === 1 ? t('permissions.recursive') : t('permissions.recursiveMultiple', { count })}
            help="sftp.recursive"
            checked={recursive}
            onCheckedChange={(isChecked) => form.change({ recursive: isChecked })}
          />
          <Field label={t('permissions.only')} htmlFor={`${id}-only`} help="sftp.chmodOnly">
            <SegmentedControl
              aria-label={t('permissions.only')}
              value={only}
              options={[
                { value: 'all', label: t('permissions.onlyAll') },
                { value: 'files', label: t('permissions.onlyFiles') },
                { value: 'dirs', label: t('permissions.onlyDirs') },
              ]}
              onChange={(chosen) => form.change({ only: chosen })}
            />
          </Field>
        </>
      )}
      {supportsOwner && (
        <div className="grid grid-cols-2 gap-3">
          {(['uid', 'gid'] as const).map((name) => (
            <TextField
              key={name}
              label={t(`permissions.${name}`)}
              help={`sftp.${name}`}
              inputMode="numeric"
              placeholder={t('permissions.unchanged')}
              {...form.field(name)}
            />
          ))}
        </div>
      )}
    </FormDialog>
  )
}

/**
 * Lets the column headings and the accessible names of the checkboxes share their texts.
 */
const RIGHT_KEY = { r: 'permissions.read', w: 'permissions.write', x: 'permissions.execute' } as const

/**
 * Holds no state: a click builds a new Bits with setBit and passes it up, and the grid redraws
 * from what comes back. Rows are roles and columns are rights.
 */
function BitGrid({ bits, onChange }: { bits: Bits; onChange: (bits: Bits) => void }) {
  const { t } = useTranslation('sftp')
  return (
    <table {...helpScope} className="table-fixed text-sm">
      <thead>
        <tr>
          <td>
            <InfoTip help="sftp.permissionBits" />
          </td>
          {RIGHTS.map((right) => (
            <th key={right} className="w-1/4 pb-1 font-medium">
              {t(RIGHT_KEY[right])}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {ROLES.map((role) => (
          <tr key={role} className="h-control-sm">
            <th className="text-left font-medium">{t(`permissions.${role}`)}</th>
            {RIGHTS.map((kind) => {
              const bit = bitOf(role, kind)
              // Mixed is tested first, so a bit on which the entries differ shows as indeterminate
              // whatever the mode says. Otherwise the mode decides: with 0o644, bit 0o200 is
              // ticked and bit 0o001 is not. The label names role and right, because the checkbox
              // has no visible text of its own.
              return (
                <td key={kind} className="*:mx-auto">
                  <Checkbox
                    aria-label={t('permissions.checkbox', {
                      role: t(`permissions.${role}`),
                      kind: t(RIGHT_KEY[kind]),
                    })}
                    checked={bits.mixed & bit ? 'indeterminate' : (bits.mode & bit) !== 0}
                    onCheckedChange={(isSet) => onChange(setBit(bits, bit, isSet))}
                  />
                </td>
              )
            })}
          </tr>
        ))}
      </tbody>
    </table>
  )
}
