/*
 * Shows how many entries are selected and offers to copy, delete or deselect them. The count comes
 * from a subscription, while the copy and delete handlers read pane.state when clicked and so act
 * on the selection of that moment.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { openFileDialog } from '../dialogs/file-dialog.ts'
import { focusList } from './focus.ts'
import { useOtherKind } from './other-kind.ts'
import { copyToOtherPane } from './pane-actions.ts'
import { type PaneModel, usePane } from './pane-model.ts'
import { selectedEntries } from './pane-state.ts'

export function SelectionBar({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation(['sftp', 'common'])
  const count = usePane(pane, ({ selection }) => selection.ids.size)
  const isLocal = usePane(pane, ({ target }) => target.kind === 'local')
  const other = useOtherKind(pane)
  // Equal sides give 'copy': local with local, or remote with remote. Otherwise the side of this
  // pane decides, so a local pane facing a remote one uploads and the reverse downloads.
  const copyKind = isLocal === (other === 'local') ? 'copy' : isLocal ? 'upload' : 'download'
  const selected = t('selection.count', { count })

  function clear(): void {
    pane.dispatch({ type: 'clearSelection' })
    // The button disappears with the selection.
    focusList(pane)
  }

  // Without another pane there is nowhere to copy to, so that button is left out.
  return (
    <div role="toolbar" aria-label={t('selection.label')} className="flex items-center gap-1">
      <span title={selected} className="mr-auto truncate pl-1.5 text-sm font-medium">
        {selected}
      </span>
      {other !== 'none' && (
        <Button size="sm" onClick={() => copyToOtherPane(pane, selectedEntries(pane.state))}>
          {t(`selection.${copyKind}`)}
        </Button>
      )}
      <Button
        size="sm"
        variant="caution"
        onClick={() => openFileDialog(pane, { kind: 'delete', entries: selectedEntries(pane.state) })}
      >
        {t('common:actions.delete')}
      </Button>
      <Button size="sm" variant="text" onClick={clear}>
        {t('selection.clear')}
      </Button>
    </div>
  )
}
