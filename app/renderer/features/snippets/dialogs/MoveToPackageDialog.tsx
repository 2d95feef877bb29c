/*
 * Puts the given snippets into one package, or takes them out of their packages. The choice is
 * held as an id and resolved against the packages on offer, and that resolved package feeds the
 * field, the update and the toast alike.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { updateEntity } from '../../../state/entities.ts'
import type { SnippetPackage, SnippetRow } from '../rows.ts'

interface MoveToPackageDialogProps {
  rows: readonly SnippetRow[]
  packages: readonly SnippetPackage[]
  onClose: () => void
}

/**
 * The option value for no package. It matches no entry in `offered`, so saving writes null.
 */
const NONE = ''

/** A package can only contain snippets of its own vault. */
export function MoveToPackageDialog({ rows, packages, onClose }: MoveToPackageDialogProps) {
  const { t } = useTranslation('snippets')
  const [packageId, setPackageId] = useState(NONE)
  const count = rows.length
  // Every row must share the package's vault. Rows from two different vaults therefore leave
  // nothing but the "no package" option.
  const offered = packages.filter(({ vaultId }) => rows.every(({ snippet }) => snippet.vaultId === vaultId))
  const snippetPackage = offered.find(({ id }) => id === packageId)

  const { submit, isBusy, error } = useSubmit(true, async () => {
    // The updates run one after another. If one throws, the later rows are not attempted, the
    // earlier ones keep their new package, and the dialog stays open because `onClose` is not
    // reached. The callback spreads the version it is handed, so just `packageId` is replaced.
    for (const { snippet } of rows)
      await updateEntity(snippet, (newest) => ({ ...newest, packageId: snippetPackage?.id ?? null }))
    onClose()
    toast({
      title: t('toast.moved', { count, package: snippetPackage?.name ?? t('form.noPackage') }),
      variant: 'success',
    })
  })

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('packages.moveTitle', { count })}
      submitLabel={t('packages.move')}
      busy={isBusy}
      error={error}
      onSubmit={submit}
    >
      <Field label={t('form.package')} htmlFor="move-package" help="snippet.package">
        <Combobox
          id="move-package"
          value={snippetPackage?.id ?? NONE}
          options={[
            { value: NONE, label: t('form.noPackage') },
            ...offered.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onValueChange={setPackageId}
        />
      </Field>
    </FormDialog>
  )
}
