/*
 * Lists the snippet packages and opens a second dialog on top of the list to name or delete one.
 * Which of these is open is local state, while the packages come from the props, so a change shows
 * once the parent passes new ones. Creating, renaming and deleting each take their own path to the
 * stored records, and the inner dialogs close only when that has worked.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../bridge.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { FormDialog } from '../../kit/forms/FormDialog.tsx'
import { useForm } from '../../kit/forms/form-state.ts'
import { useSubmit } from '../../kit/forms/submit.ts'
import { TextField } from '../../kit/forms/TextField.tsx'
import { PlusIcon } from '../../kit/icons.tsx'
import { Dialog } from '../../kit/layers/Dialog.tsx'
import { isViewOnly, newPersonalRecord, saveWritten, useVaults } from '../../state/entities.ts'
import { errorText } from '../../validation/error-text.ts'
import { validateName } from '../../validation/fields.ts'
import { deleteSnippets } from './actions.ts'
import type { PackageFilter, SnippetPackage, SnippetRow } from './rows.ts'

interface PackagesDialogProps {
  packages: readonly SnippetPackage[]
  counts: ReadonlyMap<PackageFilter, number>
  /**
   * Used to find the snippets of the package that is being deleted.
   */
  rows: readonly SnippetRow[]
  onClose: () => void
}

/** Creates, renames and deletes packages. */
export function PackagesDialog({ packages, counts, rows, onClose }: PackagesDialogProps) {
  const { t } = useTranslation(['snippets', 'common'])
  const { data: vaults } = useVaults()
  // Undefined while no name is being edited, `new` for a package to be created, or else the
  // package to be renamed.
  const [naming, setNaming] = useState<SnippetPackage | 'new'>()
  const [deleting, setDeleting] = useState<SnippetPackage>()
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('packages.manageTitle')}
      footer={
        <>
          <Button className="mr-auto" onClick={() => setNaming('new')}>
            <PlusIcon />
            {t('packages.newTitle')}
          </Button>
          <Button variant="primary" onClick={onClose}>
            {t('packages.done')}
          </Button>
        </>
      }
    >
      {packages.length === 0 ? (
        <p className="text-muted">{t('packages.noneYet')}</p>
      ) : (
        <ul aria-label={t('packages.label')} className="divide-y rounded-lg border">
          {packages.map((snippetPackage) => (
            <li key={snippetPackage.id} className="flex min-h-row items-center gap-2 py-1 pr-1.5 pl-3">
              <span className="min-w-0 flex-1 truncate">{snippetPackage.name}</span>
              <span className="text-sm text-muted">
                {t('packages.count', { count: counts.get(snippetPackage.id) ?? 0 })}
              </span>
              {!isViewOnly(vaults, snippetPackage.vaultId) && (
                <>
                  <Button
                    variant="text"
                    size="sm"
                    aria-label={t('packages.renameFor', { name: snippetPackage.name })}
                    onClick={() => setNaming(snippetPackage)}
                  >
                    {t('packages.rename')}
                  </Button>
                  <Button
                    variant="text"
                    size="sm"
                    aria-label={t('packages.deleteFor', { name: snippetPackage.name })}
                    className="text-danger"
                    onClick={() => setDeleting(snippetPackage)}
                  >
                    {t('common:actions.delete')}
                  </Button>
                </>
              )}
            </li>
          ))}
        </ul>
      )}
      {naming && (
        <PackageNameDialog
          snippetPackage={naming === 'new' ? undefined : naming}
          onClose={() => setNaming(undefined)}
        />
      )}
      {deleting && (
        <DeletePackageDialog
          snippetPackage={deleting}
          snippetIds={rows.flatMap((row) => (row.snippetPackage?.id === deleting.id && !row.viewOnly ? row.id : []))}
          onClose={() => setDeleting(undefined)}
        />
      )}
    </Dialog>
  )
}

function PackageNameDialog({
  snippetPackage,
  onClose,
}: {
  /**
   * Undefined creates a package, while a package is renamed. This decides the title, the first
   * value of the field and the way of saving.
   */
  snippetPackage: SnippetPackage | undefined
  onClose: () => void
}) {
  const { t } = useTranslation(['snippets', 'common'])
  const form = useForm({
    values: { name: snippetPackage?.name ?? '' },
    validate: ({ name }) => ({ name: errorText(validateName(name)) }),
    async submit(values) {
      // Spaces at the ends are not saved: ` Deploy ` becomes `Deploy`.
      const name = values.name.trim()
      // Passes the record as it was along with the changed copy, in which everything but the name
      // stays the same.
      if (snippetPackage) await saveWritten(snippetPackage, { ...snippetPackage, name })
      else {
        // The base fields have to be awaited before the record can be built. `as const` keeps the
        // type as the literal `snippet_package`, where a plain object would widen it to any
        // string.
        const entity = { ...(await newPersonalRecord()), type: 'snippet_package', name } as const
        await invoke('entities.save', { entity })
      }
      // Not reached if saving throws, so the typed name stays in the form.
      onClose()
    },
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t(snippetPackage ? 'packages.renameTitle' : 'packages.newTitle')}
      submitLabel={t('common:actions.save')}
      {...form.dialog}
    >
      <TextField autoFocus required label={t('packages.name')} help="snippetPackage.name" {...form.field('name')} />
    </FormDialog>
  )
}

interface DeletePackageDialogProps {
  snippetPackage: SnippetPackage
  /**
   * The package's snippets that may be changed. The parent leaves out view-only rows, so these are
   * not deleted and do not count when deciding whether to offer the second button.
   */
  snippetIds: string[]
  onClose: () => void
}

function DeletePackageDialog({ snippetPackage, snippetIds, onClose }: DeletePackageDialogProps) {
  const { t } = useTranslation(['snippets', 'common'])
  // Binds the ids and returns the function that `useSubmit` runs. Both ways of deleting share it,
  // and with it a message that names the package but not its snippets.
  const remove = (ids: string[]) => async () => {
    // The dialog stays open if `deleteSnippets` reports no success, so the user can try again or
    // cancel.
    if (await deleteSnippets(ids, t('common:actions.deleted', { name: snippetPackage.name }))) onClose()
  }
  // Sends the package's id alone. Its snippets are not among the ids to delete.
  const alone = useSubmit(true, remove([snippetPackage.id]))
  // For snippets `s1` and `s2` in package `p` this sends `s1`, `s2`, `p` in one call.
  const withSnippets = useSubmit(true, remove([...snippetIds, snippetPackage.id]))
  // Each submit knows only its own progress. Joined, they mark both buttons as busy, whichever was
  // pressed.
  const isBusy = alone.isBusy || withSnippets.isBusy
  // Cancel takes the focus, so pressing Enter right away deletes nothing. The button that also
  // deletes the snippets is left out when there are none to delete.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('packages.deleteTitle')}
      description={t('packages.deleteDescription', { name: snippetPackage.name })}
      footer={
        <>
          <Button autoFocus onClick={onClose}>
            {t('common:actions.cancel')}
          </Button>
          {snippetIds.length > 0 && (
            <Button variant="danger" busy={isBusy} onClick={withSnippets.submit}>
              {t('packages.deleteSnippetsToo')}
            </Button>
          )}
          <Button variant="primary" busy={isBusy} onClick={alone.submit}>
            {t('packages.unpackage')}
          </Button>
        </>
      }
    />
  )
}
