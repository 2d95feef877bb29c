import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../../kit/cn.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Combobox } from '../../kit/controls/Combobox.tsx'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { SeverityIcon } from '../../kit/display/SeverityIcon.tsx'
import { CloseIcon, FolderIcon, PlusIcon, SnippetsIcon, Spinner } from '../../kit/icons.tsx'
import { EmptyDetail } from '../../kit/screens/EmptyDetail.tsx'
import { ListSearch } from '../../kit/screens/ListSearch.tsx'
import { useRecordList } from '../../kit/screens/record-list.ts'
import { RecordList } from '../../kit/screens/RecordList.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { useScreenIntent } from '../../state/intents.ts'
import { openSnippetEditor } from '../../workspace/snippets/editor.ts'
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
import { type PackageFilter, type SnippetPackage, useSnippetRows } from './rows.ts'
import { progressText } from './runs/progress.ts'
import { dismissRun, useFleetRuns } from './runs/store.ts'
import { SnippetDetail } from './SnippetDetail.tsx'
import { renderSnippet } from './SnippetItem.tsx'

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
          rowHeight={46}
          renderRow={renderSnippet}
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

interface PackageListProps {
  packages: readonly SnippetPackage[]
  counts: ReadonlyMap<PackageFilter, number>
  filter: PackageFilter
  onChoose: (filter: PackageFilter) => void
  onManage: () => void
}

/** Shown beside the list if that leaves room for the detail. */
function PackageRail({ packages, counts, filter, onChoose, onManage }: PackageListProps) {
  const { t } = useTranslation('snippets')
  return (
    <nav aria-label={t('packages.label')} className="flex w-48 shrink-0 flex-col border-r @max-wide-rail/main:hidden">
      <ul className="flex min-h-0 flex-1 flex-col gap-0.5 overflow-y-auto p-2">
        {usePackageFilters(packages).map(({ value, label }) => (
          <li key={value}>
            <button
              type="button"
              aria-current={value === filter || undefined}
              title={label}
              className={cn(
                'flex h-control w-full items-center gap-2 rounded-md px-2 text-left -outline-offset-2',
                value === filter ? 'bg-primary-surface font-semibold' : 'hover:bg-hover',
              )}
              onClick={() => onChoose(value)}
            >
              <span className="min-w-0 flex-1 truncate">{label}</span>
              <span className="text-sm font-normal text-muted tabular-nums">{counts.get(value) ?? 0}</span>
            </button>
          </li>
        ))}
      </ul>
      <div className="border-t p-2">
        <Button variant="text" size="sm" align="start" className="w-full text-muted" onClick={onManage}>
          <FolderIcon />
          {t('packages.manage')}
        </Button>
      </div>
    </nav>
  )
}

/** Replaces the rail in a narrow window. */
function PackagePicker({ packages, counts, filter, onChoose, onManage }: PackageListProps) {
  const { t } = useTranslation('snippets')
  const options = usePackageFilters(packages).map(({ value, label }) => ({
    value,
    label: `${label} (${counts.get(value) ?? 0})`,
  }))
  return (
    <div className="flex items-center gap-1 @wide-rail/main:hidden">
      <Combobox
        aria-label={t('packages.label')}
        className="w-48"
        value={filter}
        options={options}
        onValueChange={onChoose}
      />
      <Button variant="text" onClick={onManage}>
        {t('packages.manage')}
      </Button>
    </div>
  )
}

function usePackageFilters(packages: readonly SnippetPackage[]): { value: PackageFilter; label: string }[] {
  const { t } = useTranslation('snippets')
  return [
    { value: 'all', label: t('sidebar.all') },
    { value: 'none', label: t('sidebar.unpackaged') },
    ...packages.map(({ id, name }) => ({ value: id, label: name })),
  ]
}

/** A line for each run on many hosts until it is dismissed. Shows a few at a time; the rest scroll. */
function RunLines({ onOpen }: { onOpen: (runId: string) => void }) {
  const { t } = useTranslation(['snippets', 'common'])
  const { runs } = useFleetRuns()
  if (runs.length === 0) return null
  return (
    <ul aria-label={t('runOnHosts.collectResults')} className="max-h-28 shrink-0 divide-y overflow-y-auto border-b">
      {runs.map((run) => (
        <li key={run.runId} className="flex items-center gap-2 py-0.5 pr-2 pl-4">
          {run.running ? (
            <Spinner className="text-primary" />
          ) : (
            <SeverityIcon severity={run.hosts.every(({ status }) => status === 'done') ? 'success' : 'error'} />
          )}
          <Button variant="text" align="start" className="min-w-0 flex-1 px-1.5" onClick={() => onOpen(run.runId)}>
            <span className="truncate">{run.title}</span>
            <span className="truncate font-normal text-muted tabular-nums">{progressText(t, run)}</span>
          </Button>
          {!run.running && (
            <IconButton size="sm" label={t('common:actions.close')} onClick={() => dismissRun(run.runId)}>
              <CloseIcon className="size-3.5" />
            </IconButton>
          )}
        </li>
      ))}
    </ul>
  )
}
