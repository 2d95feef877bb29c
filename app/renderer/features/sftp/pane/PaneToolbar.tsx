import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { ArrowUpIcon, PlusIcon, RefreshIcon, Spinner } from '../../../kit/icons.tsx'
import type { MenuEntry } from '../../../kit/layers/menu-entries.ts'
import { Menu } from '../../../kit/layers/Menu.tsx'
import { type PaneTarget, isRemote } from '../../../workspace/files/targets.ts'
import { SORT_MARKS } from './ColumnHeaders.tsx'
import { SORT_KEYS } from './entries.ts'
import { newMenuItems } from './pane-menus.ts'
import { type PaneModel, usePane } from './pane-model.ts'
import { isUsable } from './pane-state.ts'
import { PathBar } from './PathBar.tsx'
import { SelectionBar } from './SelectionBar.tsx'
import { TargetLabel, TargetPicker } from './TargetPicker.tsx'
import { ViewMenu } from './ViewMenu.tsx'

interface PaneToolbarProps {
  pane: PaneModel
  onPickTarget?: (target: PaneTarget) => void
}

export function PaneToolbar({ pane, onPickTarget }: PaneToolbarProps) {
  const { t } = useTranslation('sftp')
  const target = usePane(pane, (state) => state.target)
  const isScp = usePane(pane, ({ transport }) => transport === 'scp')
  const isReady = usePane(pane, isUsable)
  const problem = usePane(pane, ({ pathProblem }) => pathProblem)
  const hasSelection = usePane(pane, ({ selection }) => selection.ids.size > 0)

  return (
    <div className="flex flex-col gap-1.5 px-2 pt-2 pb-1.5">
      <div className="flex items-center gap-1">
        {onPickTarget ? <TargetPicker target={target} onPick={onPickTarget} /> : <TargetLabel target={target} />}
        {isRemote(target) && target.asRoot && (
          <span title={t('admin.badgeHint')} className="flex">
            <Badge tone="danger">{t('admin.badge')}</Badge>
          </span>
        )}
        {isScp && (
          <span title={t('transport.scpHint')} className="flex">
            <Badge tone="warning">{t('transport.scp')}</Badge>
          </span>
        )}
        <IconButton size="sm" label={t('actions.up')} disabled={!isReady} onClick={() => pane.goUp()}>
          <ArrowUpIcon />
        </IconButton>
        <PathBar pane={pane} />
        <RefreshButton pane={pane} />
      </div>
      {problem && <ErrorText small>{t(`path.problem.${problem}`)}</ErrorText>}
      {hasSelection ? (
        <SelectionBar pane={pane} />
      ) : (
        <div className="flex items-center gap-1">
          <Menu
            items={newMenuItems(pane)}
            trigger={
              <Button size="sm" disabled={!isReady}>
                <PlusIcon className="size-3.5" />
                {t('toolbar.new')}
              </Button>
            }
          />
          <SortMenu pane={pane} />
          <ViewMenu pane={pane} />
        </div>
      )}
    </div>
  )
}

function RefreshButton({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation('sftp')
  const isIdle = usePane(pane, ({ status }) => status === 'idle')
  const isBusy = usePane(pane, ({ status, working }) => status === 'loading' || working > 0)
  return (
    <IconButton
      size="sm"
      label={t('actions.refresh')}
      disabled={isIdle}
      aria-busy={isBusy}
      onClick={() => void pane.refresh()}
    >
      {isBusy ? <Spinner /> : <RefreshIcon />}
    </IconButton>
  )
}

function SortMenu({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation('sftp')
  const sortKey = usePane(pane, (state) => state.sortKey)
  const sortDir = usePane(pane, (state) => state.sortDir)
  const items: MenuEntry[] = [
    ...SORT_KEYS.map((key) => ({
      id: key,
      label: t(`toolbar.sortKey.${key}`),
      checked: key === sortKey,
      onSelect: () => pane.dispatch({ type: 'setSort', key }),
    })),
    { id: 'directions', type: 'separator' },
    ...(['asc', 'desc'] as const).map((dir) => ({
      id: dir,
      label: dir === 'asc' ? t('toolbar.ascending') : t('toolbar.descending'),
      checked: dir === sortDir,
      onSelect: () => pane.dispatch({ type: 'setSortDir', dir }),
    })),
  ]
  return (
    <Menu
      items={items}
      trigger={
        <Button size="sm" variant="text" className="mr-auto">
          {t('toolbar.sortBy', { key: t(`toolbar.sortKey.${sortKey}`) })}{' '}
          <span className="text-[0.5625rem]">{SORT_MARKS[sortDir]}</span>
        </Button>
      }
    />
  )
}
