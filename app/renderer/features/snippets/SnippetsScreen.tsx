import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../kit/controls/Button.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { PlusIcon, SnippetsIcon } from '../../kit/icons.tsx'
import { useRecordList } from '../../kit/screens/record-list.ts'
import { EmptyDetail } from '../../kit/screens/EmptyDetail.tsx'
import { ListSearch } from '../../kit/screens/ListSearch.tsx'
import { RecordList } from '../../kit/screens/RecordList.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { useScreenIntent } from '../../state/intents.ts'
import { openSnippetEditor } from '../../workspace/snippets/editor.ts'
import { useRunTarget } from '../../workspace/snippets/targets.ts'
import { useIsAnyConnected } from '../../workspace/status.ts'
import {
  type SnippetContext,
  type SnippetsDialog,
  exportSnippets,
  importSnippets,
  menuOf,
  placeEntries,
} from './actions.ts'
import { OpenDialog } from './OpenDialog.tsx'
import { PackagePicker, PackageRail } from './PackageRail.tsx'
import { type PackageFilter, useSnippetRows } from './rows.ts'
import { RunLines } from './runs/RunLines.tsx'
import { SnippetDetail } from './SnippetDetail.tsx'
import { SnippetItem } from './SnippetItem.tsx'

export function SnippetsScreen() {
  const { t } = useTranslation(['snippets', 'common', 'macro'])
  const [filter, setFilter] = useState<PackageFilter>('all')
  const [dialog, setDialog] = useState<SnippetsDialog>()
  const library = useSnippetRows(filter)
  const { source, all, shown, packages, counts } = library
  const list = useRecordList(shown)
  const { single, selected } = list
  const count = selected.length

  const isPackage = packages.some(({ id }) => id === filter)
  // The selected package may have been deleted, here or on another device.
  if (!isPackage && filter !== 'all' && filter !== 'none' && source.isSuccess) setFilter('all')

  function reveal(snippetId: string): void {
    if (!shown.some(({ row }) => row.id === snippetId)) setFilter('all')
    list.reveal(snippetId)
  }
  const context: SnippetContext = {
    open: setDialog,
    target: useRunTarget(),
    isAnyConnected: useIsAnyConnected(),
    reveal,
  }
  useScreenIntent('snippets', ({ select }) => reveal(select))

  function edit(): boolean {
    if (single) openSnippetEditor({ snippetId: single.id })
    return single !== undefined
  }

  const newSnippet = (
    <Button
      variant="primary"
      onClick={() => openSnippetEditor({ snippetId: null, packageId: isPackage ? filter : null })}
    >
      <PlusIcon />
      {t('actions.newSnippet')}
    </Button>
  )
  const importButton = <Button onClick={() => void importSnippets()}>{t('exchange.import')}</Button>
  // Memoized, so that typing in the search does not render them again.
  const [rail, picker] = useMemo(() => {
    const onManage = () => setDialog({ kind: 'packages' })
    const shared = { packages, counts, filter, onChoose: setFilter, onManage }
    return [<PackageRail key="rail" {...shared} />, <PackagePicker key="picker" {...shared} />]
  }, [packages, counts, filter])
  const hasTools = all.length > 0 || packages.length > 0

  return (
    <div className="flex size-full flex-col">
      <ScreenHeader
        title={t('title')}
        actions={
          hasTools && (
            <>
              {importButton}
              <Button disabled={list.rows.length === 0} onClick={() => void exportSnippets(list.rows)}>
                {t('exchange.export')}
              </Button>
              {newSnippet}
            </>
          )
        }
        toolbar={
          (hasTools || source.isPending) && (
            <>
              <ListSearch
                list={list}
                label={t('search.label')}
                placeholder={t('search.placeholder')}
                results={t('search.results', { count: list.rows.length })}
              />
              {picker}
            </>
          )
        }
      />
      <RunLines onOpen={(runId) => setDialog({ kind: 'results', runId })} />
      <div className="flex min-h-0 flex-1">
        {hasTools && rail}
        <RecordList
          list={list}
          name="snippet"
          label={t('list.label')}
          source={source}
          rowHeight={48}
          renderRow={(row, listed) => <SnippetItem {...listed} row={row} />}
          menuOf={(row) => menuOf(t, row, context)}
          actionsOfSeveral={count > 1 ? placeEntries(t, selected, context) : []}
          canDelete={({ viewOnly }) => !viewOnly}
          onDelete={(rows) => setDialog({ kind: 'delete', rows })}
          onEdit={edit}
          onEnter={edit}
          onOpen={({ id }) => openSnippetEditor({ snippetId: id })}
          selectionTexts={{
            bar: t('select.bar'),
            count: t('select.count', { count }),
            clear: t('select.clear'),
            delete: t('select.delete'),
            menuDelete: t('menu.deleteMany', { count }),
          }}
          empty={
            <EmptyState
              icon={<SnippetsIcon />}
              title={t(all.length > 0 ? 'empty.packageTitle' : 'empty.title')}
              description={t(all.length > 0 ? 'empty.packageDescription' : 'empty.description')}
              action={
                <>
                  {newSnippet}
                  {!hasTools && importButton}
                </>
              }
            />
          }
          noResults={{
            title: t('search.noResultsTitle'),
            description: t('search.noResultsDescription'),
            clear: t('search.clear'),
          }}
          detail={(row, onBack) => <SnippetDetail row={row} context={context} onBack={onBack} />}
          placeholder={
            <EmptyDetail
              label={t('detail.placeholderTitle')}
              title={count > 1 ? t('detail.multi', { count }) : t('detail.placeholderTitle')}
              description={t(count > 1 ? 'detail.multiHint' : 'detail.placeholder')}
            />
          }
        />
      </div>
      {dialog && (
        <OpenDialog
          dialog={dialog}
          context={context}
          library={library}
          onDeleted={list.deselect}
          // A request that ends after its dialog was closed must not close the next dialog.
          onClose={() => setDialog((current) => (current === dialog ? undefined : current))}
        />
      )}
    </div>
  )
}
