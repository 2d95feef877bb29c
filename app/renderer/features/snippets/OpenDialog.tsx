import { useTranslation } from 'react-i18next'
import { RunInAllConfirm } from '../../workspace/snippets/RunInAllConfirm.tsx'
import { type SnippetContext, type SnippetsDialog, applySnippet } from './actions.ts'
import { CopyMoveDialog } from './dialogs/CopyMoveDialog.tsx'
import { DeleteSnippetsDialog } from './dialogs/DeleteSnippetsDialog.tsx'
import { MoveToPackageDialog } from './dialogs/MoveToPackageDialog.tsx'
import { PackagesDialog } from './dialogs/PackagesDialog.tsx'
import { VariablesDialog } from './dialogs/VariablesDialog.tsx'
import type { useSnippetRows } from './rows.ts'
import { RunOnHostsDialog } from './runs/RunOnHostsDialog.tsx'
import { RunResultsDialog } from './runs/RunResultsDialog.tsx'

interface OpenDialogProps {
  dialog: SnippetsDialog
  context: SnippetContext
  library: Pick<ReturnType<typeof useSnippetRows>, 'all' | 'packages' | 'counts'>
  onDeleted: () => void
  onClose: () => void
}

export function OpenDialog({ dialog, context, library, onDeleted, onClose }: OpenDialogProps) {
  const { t } = useTranslation('snippets')
  const { packages, counts, all } = library
  switch (dialog.kind) {
    case 'variables': {
      const { snippet, action } = dialog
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
          onSubmit={async (values) => {
            await applySnippet(snippet, action, values, context)
            onClose()
          }}
          onClose={onClose}
        />
      )
    }
    case 'runInAll':
      return <RunInAllConfirm run={dialog.run} onClose={onClose} />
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
    case 'packages':
      return <PackagesDialog packages={packages} counts={counts} rows={all.map(({ row }) => row)} onClose={onClose} />
  }
}
