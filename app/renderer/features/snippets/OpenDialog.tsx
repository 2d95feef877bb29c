/*
 * Turns the value that describes the open snippet dialog into the dialog itself. The value's kind
 * picks the component and carries the rows or the run it works on, while packages and counts come
 * from the library. Some dialogs lead on to another through `context.open`. The dialogs for
 * moving, copying and deleting are built here, and they close themselves only after the awaited
 * work has succeeded, so a failure leaves them open.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../bridge.ts'
import { counted } from '../../i18n/i18n.ts'
import { Combobox } from '../../kit/controls/Combobox.tsx'
import { Select } from '../../kit/controls/Select.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { useForm } from '../../kit/forms/form-state.ts'
import { FormDialog } from '../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { toast } from '../../kit/layers/toast.ts'
import { updateEntity } from '../../state/entities.ts'
import { useTargetVaults } from '../../state/target-vaults.ts'
import { RunInAllConfirm } from '../../workspace/snippets/RunInAllConfirm.tsx'
import { type SnippetContext, type SnippetsDialog, applySnippet, deleteSnippets, placeText } from './actions.ts'
import { PackagesDialog } from './PackagesDialog.tsx'
import type { SnippetPackage, SnippetRow, useSnippetRows } from './rows.ts'
import { RunOnHostsDialog } from './runs/RunOnHostsDialog.tsx'
import { RunResultsDialog } from './runs/RunResultsDialog.tsx'
import { VariablesDialog } from './VariablesDialog.tsx'

interface OpenDialogProps {
  dialog: SnippetsDialog
  context: SnippetContext
  library: Pick<ReturnType<typeof useSnippetRows>, 'all' | 'packages' | 'counts'>
  /**
   * Called before `onClose`, and only when a deletion was carried out, not when the dialog is
   * cancelled.
   */
  onDeleted: () => void
  onClose: () => void
}

export function OpenDialog({ dialog, context, library, onDeleted, onClose }: OpenDialogProps) {
  const { t } = useTranslation('snippets')
  const { packages, counts, all } = library
  // There is no default case, so a new kind needs its own case here, or the component returns
  // undefined for it.
  switch (dialog.kind) {
    case 'variables': {
      const { snippet, action, target } = dialog
      // Keyed by the action, so the submit button names what will happen once the variables are
      // filled in.
      const labels = {
        run: t('actions.run'),
        paste: t('actions.paste'),
        runInAll: t('actions.runInAllTabs'),
        runOnHosts: t('actions.runOnHosts'),
      }
      return (
        <VariablesDialog
          snippet={snippet}
          submitLabel={labels[action]}
          place={placeText(t, action, target)}
          onSubmit={async (values) => {
            // The terminal may have disconnected, and then the values stay in the form.
            await applySnippet(snippet, action, values, target, context.open)
            onClose()
          }}
          onClose={onClose}
        />
      )
    }
    case 'runInAll':
      return <RunInAllConfirm run={dialog.run} onClose={onClose} />
    // The fields of the dialog value become the props. Once a run has started, its id opens the
    // results in place of this dialog.
    case 'runOnHosts':
      return (
        <RunOnHostsDialog {...dialog} onRun={(runId) => context.open({ kind: 'results', runId })} onClose={onClose} />
      )
    case 'results':
      return <RunResultsDialog runId={dialog.runId} onClose={onClose} />
    case 'delete':
      return <DeleteSnippetsDialog rows={dialog.rows} onDeleted={onDeleted} onClose={onClose} />
    case 'moveToPackage':
      return <MoveToPackageDialog rows={dialog.rows} packages={packages} onClose={onClose} />
    case 'copyToVault':
      return <CopyMoveDialog rows={dialog.rows} mode="copy" onClose={onClose} />
    case 'moveToVault':
      return <CopyMoveDialog rows={dialog.rows} mode="move" onClose={onClose} />
    // Gets the rows of the library and not a selection, because deleting a package may take its
    // snippets along.
    case 'packages':
      return <PackagesDialog packages={packages} counts={counts} rows={all.map(({ row }) => row)} onClose={onClose} />
  }
}

interface MoveToPackageDialogProps {
  rows: readonly SnippetRow[]
  packages: readonly SnippetPackage[]
  onClose: () => void
}

/**
 * The option for no package. `submit` looks the choice up among the offered packages, and one that
 * is not found is saved as null.
 */
const NONE = ''

/** A package can only contain snippets of its own vault. */
function MoveToPackageDialog({ rows, packages, onClose }: MoveToPackageDialogProps) {
  const { t } = useTranslation('snippets')
  const count = rows.length
  // A package has to share its vault with every row. For rows from vaults A and B nothing passes,
  // and only the option for no package is left.
  const offered = packages.filter(({ vaultId }) => rows.every(({ snippet }) => snippet.vaultId === vaultId))
  const form = useForm({
    values: { packageId: NONE },
    async submit({ packageId }) {
      const chosen = offered.find(({ id }) => id === packageId)
      // Saves one snippet after the other. If one fails, those before it stay moved, the rest are
      // not tried, and the dialog stays open because `onClose` is not reached.
      for (const { snippet } of rows) await updateEntity(snippet, { ...snippet, packageId: chosen?.id ?? null })
      onClose()
      toast({ title: t('toast.moved', { count, package: chosen?.name ?? t('form.noPackage') }), variant: 'success' })
    },
  })

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('packages.moveTitle', { count })}
      submitLabel={t('packages.move')}
      {...form.dialog}
    >
      <Field label={t('form.package')} htmlFor="move-package" help="snippet.package">
        <Combobox
          id="move-package"
          options={[
            { value: NONE, label: t('form.noPackage') },
            ...offered.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          {...form.bind('packageId')}
        />
      </Field>
    </FormDialog>
  )
}

interface CopyMoveDialogProps {
  rows: readonly SnippetRow[]
  /**
   * Also part of the channel name and the translation keys, as in `entities.copy` and
   * `vault.copyTitle`, so these have to change together.
   */
  mode: 'copy' | 'move'
  onClose: () => void
}

function CopyMoveDialog({ rows, mode, onClose }: CopyMoveDialogProps) {
  const { t } = useTranslation(['snippets', 'hosts', 'teamPolicy'])
  // Each vault once: rows from A, A and B give A and B.
  const sourceIds = [...new Set(rows.map(({ snippet }) => snippet.vaultId))]
  const { offered, block, isOnly } = useTargetVaults(sourceIds)
  // Falls back to the first offered vault, both before the user has chosen and when the chosen
  // vault is no longer offered. The result is undefined only if no vault is offered.
  const vaultOf = (vaultId: string) => offered.find(({ id }) => id === vaultId) ?? offered[0]
  const form = useForm({
    values: { vaultId: '' },
    async submit({ vaultId }) {
      // The assertion relies on the submit button being disabled while there is no vault to fall
      // back to.
      const targetVaultId = vaultOf(vaultId)!.id
      // A move leaves out rows that are already in the target: from A and B to B, only those of A
      // are sent. A copy sends them all, so a snippet can be copied within its own vault.
      const ids = rows.filter(({ snippet }) => mode === 'copy' || snippet.vaultId !== targetVaultId).map(({ id }) => id)
      await invoke(`entities.${mode}`, { ids, targetVaultId })
      onClose()
    },
  })
  // The same lookup as in `submit`, so the select shows the vault that will really be used. Its
  // `value` has to stand after the form binding, which would otherwise show the form's own value.
  const vault = vaultOf(form.values.vaultId)

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t(`vault.${mode}Title`)}
      submitLabel={t(`hosts:moveCopy.${mode}`)}
      submitDisabled={!vault}
      {...form.dialog}
    >
      {block && <Notice>{t('teamPolicy:copyOut.dialog', { team: block.teamName ?? '' })}</Notice>}
      {isOnly && <Notice>{t('hosts:moveCopy.noOtherVault')}</Notice>}
      <Field label={t('vault.targetVault')} htmlFor="snippet-vault" help="snippet.moveVault">
        <Select
          id="snippet-vault"
          disabled={offered.length === 0}
          options={offered.map(({ id, name }) => ({ value: id, label: name }))}
          {...form.bind('vaultId')}
          value={vault?.id}
        />
      </Field>
    </FormDialog>
  )
}

interface DeleteSnippetsDialogProps {
  /** Has at least one row. */
  rows: readonly SnippetRow[]
  onDeleted: () => void
  onClose: () => void
}

function DeleteSnippetsDialog({ rows, onDeleted, onClose }: DeleteSnippetsDialogProps) {
  const { t } = useTranslation(['snippets', 'common'])
  // Relies on there being at least one row. The titles and descriptions use this name for a single
  // snippet and the count for several.
  const { name } = rows[0]!.snippet
  const count = rows.length
  const { submit, isBusy } = useSubmit(true, async () => {
    const ids = rows.map(({ id }) => id)
    // Without a successful deletion the dialog stays open, and the caller is not told that rows
    // are gone.
    if (!(await deleteSnippets(ids, t('toast.deleted', { ...counted(count), name })))) return
    onDeleted()
    onClose()
  })
  return (
    <ConfirmDialog
      open
      destructive
      title={count > 1 ? t('deleteManyTitle', { count }) : t('deleteTitle')}
      description={count > 1 ? t('deleteManyDescription', { count }) : t('deleteDescription', { name })}
      confirmLabel={t('common:actions.delete')}
      busy={isBusy}
      onConfirm={submit}
      onCancel={onClose}
    />
  )
}
