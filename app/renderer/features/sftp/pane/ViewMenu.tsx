/*
 * Builds a file pane's view menu from the pane's live state, so entries come and go with what the
 * pane shows. The hidden-files switch is fixed; further groups follow for local roots, the trash
 * and administrator rights, each behind its own separator. The roots come through a query that
 * runs only while the pane is local.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { MoreIcon } from '../../../kit/icons.tsx'
import type { MenuEntry } from '../../../kit/layers/menu-entries.ts'
import { Menu } from '../../../kit/layers/Menu.tsx'
import { reportError } from '../../../kit/layers/toast.ts'
import { isRemote } from '../../../workspace/files/targets.ts'
import { openFileDialog } from '../dialogs/file-dialog.ts'
import { type PaneModel, usePane } from './pane-model.ts'
import { rootOf } from './typed-path.ts'

export function ViewMenu({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation('sftp')
  const target = usePane(pane, (state) => state.target)
  const path = usePane(pane, (state) => state.path)
  const showHidden = usePane(pane, (state) => state.showHidden)
  const hasTrash = usePane(pane, ({ fsTarget }) => fsTarget?.kind === 'sftp')
  const roots = useLocalRoots(target.kind === 'local')

  const items: MenuEntry[] = [
    { id: 'hidden', label: t('toolbar.showHidden'), checked: showHidden, onSelect: () => pane.toggleHidden() },
  ]
  // The separator takes its id from the group's first entry, for example `before-trash`, so a
  // group must hold at least one entry.
  const addGroup = (...group: MenuEntry[]) => items.push({ id: `before-${group[0]!.id}`, type: 'separator' }, ...group)
  // Roots are empty for a pane that is not local and until the query has answered, so the home
  // entry is missing then too.
  if (roots.length > 0)
    addGroup(
      { id: 'home', label: t('roots.goHome'), onSelect: () => void pane.goTo(pane.state.home) },
      ...roots.map((root) => ({
        id: root,
        label: t('roots.goTo', { root }),
        checked: root === rootOf(roots, path),
        onSelect: () => void pane.goTo(root),
      })),
    )
  if (hasTrash) {
    const onSelect = () => openFileDialog(pane, { kind: 'trash' })
    addGroup({ id: 'trash', label: t('toolbar.trash'), opensDialog: true, onSelect })
  }
  if (isRemote(target))
    addGroup({
      id: 'admin',
      label: target.asRoot ? t('admin.leave') : t('admin.open'),
      onSelect: () => pane.toggleAdmin(),
    })

  return (
    <Menu
      align="end"
      items={items}
      trigger={
        <IconButton size="sm" label={t('toolbar.view')}>
          <MoreIcon />
        </IconButton>
      }
    />
  )
}

function useLocalRoots(isLocal: boolean): string[] {
  // The key names no pane, so the panes share one cached answer.
  const { data, error } = useQuery({
    queryKey: ['fs', 'roots'],
    queryFn: () => invoke('fs.roots', {}),
    enabled: isLocal,
  })
  // Reporting from an effect gives one report per error instead of one per render.
  useEffect(() => {
    if (error && isLocal) reportError(error)
  }, [error, isLocal])
  // The cache can still hold roots after the pane has turned remote, hence the second check of
  // `isLocal`.
  return (isLocal && data?.roots) || []
}
