/*
 * Renders the controls above a pane's file list: target, path, refresh, and a second row that
 * depends on the selection. Each part subscribes to the slices of pane state it needs through
 * usePane and changes them by dispatching actions or calling methods of the pane, so no part
 * passes results to another. While entries are selected, the selection actions take the place of
 * the New, Sort and View menus. Menu entries are rebuilt on each render, which keeps their check
 * marks in step with the state.
 */
import { useQuery } from '@tanstack/react-query'
import { type KeyboardEvent, useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { isComposing } from '../../../commands/accelerators.ts'
import { shownName } from '#core-model/text/shown-name'
import { Button } from '../../../kit/controls/Button.tsx'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { useHostOptions } from '../../../kit/controls/record-options.ts'
import { Input } from '../../../kit/controls/Input.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import {
  ArrowUpIcon,
  ChevronIcon,
  CloseIcon,
  ComputerIcon,
  HostsIcon,
  MoreIcon,
  PlusIcon,
  RefreshIcon,
  Spinner,
} from '../../../kit/icons.tsx'
import type { MenuEntry } from '../../../kit/layers/menu-entries.ts'
import { Menu } from '../../../kit/layers/Menu.tsx'
import { reportError } from '../../../kit/layers/toast.ts'
import { useHosts } from '../../../state/entities.ts'
import { LOCAL, type PaneTarget, isRemote } from '../../../workspace/files/targets.ts'
import { otherPane, useOtherKind } from '../browsers.ts'
import { openFileDialog } from '../dialogs/file-dialog.ts'
import { SORT_KEYS } from './entries.ts'
import { SORT_MARKS } from './FileList.tsx'
import { focusList } from './focus.ts'
import { copyToOtherPane, toggleAdmin } from './pane-actions.ts'
import { newMenuItems } from './pane-menus.ts'
import { type PaneModel, usePane } from './pane-model.ts'
import { type Folder, selectedEntries, shownPath } from './pane-state.ts'
import { breadcrumbs, rootOf } from './typed-path.ts'

interface PaneToolbarProps {
  pane: PaneModel
  /**
   * When this is absent the target cannot be changed here, and a plain label is shown instead of
   * the picker.
   */
  onPickTarget?: (target: PaneTarget) => void
}

export function PaneToolbar({ pane, onPickTarget }: PaneToolbarProps) {
  const { t } = useTranslation('sftp')
  const target = usePane(pane, (state) => state.target)
  const isScp = usePane(pane, ({ transport }) => transport === 'scp')
  const folder = usePane(pane, (state) => state.folder)
  // Gates the Up button, which has nothing to start from while the shown path is empty.
  const isShown = usePane(pane, (state) => shownPath(state) !== '')
  const problem = usePane(pane, ({ pathProblem }) => pathProblem)

  // The second row needs both a folder and at least one selected id to become the selection bar.
  // With no folder the menus stay visible, but New is disabled.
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
        <IconButton size="sm" label={t('actions.up')} disabled={!isShown} onClick={() => pane.goUp()}>
          <ArrowUpIcon />
        </IconButton>
        <PathBar pane={pane} />
        <RefreshButton pane={pane} />
      </div>
      {problem && <ErrorText small>{t(`path.problem.${problem}`)}</ErrorText>}
      {folder && folder.selection.ids.size > 0 ? (
        <SelectionBar pane={pane} folder={folder} />
      ) : (
        <div className="flex items-center gap-1">
          <Menu
            items={newMenuItems(pane, folder)}
            trigger={
              <Button size="sm" disabled={!folder}>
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
  // The pane counts as busy while it loads or while working is above zero, so with working at 2
  // the spinner stays until both have ended. Being busy does not disable the button; only the idle
  // status does.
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
  // One menu holds two independent choices: the key entries dispatch setSort and the direction
  // entries setSortDir. Each group therefore has its own check mark.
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

/**
 * Hides an element while its size container is narrower than the lg container width. The width
 * that counts is that of an enclosing container, not of the window.
 */
const FOLD = '@max-lg:hidden'

function TargetPicker({ target, onPick }: { target: PaneTarget; onPick: (target: PaneTarget) => void }) {
  const { t } = useTranslation('sftp')
  const hosts = useHostOptions(useHosts().data)
  const options = useMemo(() => [{ value: 'local', label: t('target.local') }, ...hosts], [hosts, t])
  // Must match an option value: the host id for a remote target, or 'local' from the kind. With
  // the kind 'none' it does not match the local option, which leaves room for the placeholder.
  const chosen = isRemote(target) ? target.hostId : target.kind

  function pick(value: string): void {
    const host = hosts.find((option) => option.value === value)
    // Choosing the current value again does nothing, so a pane open as root on a host keeps that
    // target when the same host is picked. A value that belongs to no host, which includes
    // 'local', leads to LOCAL.
    if (value !== chosen) onPick(host ? { kind: 'host', hostId: value, label: host.label } : LOCAL)
  }

  // Until a target is chosen this is the main control. Afterwards, nothing else names a host that is not that of the tab.
  const keepsLabel = target.kind === 'none' || isRemote(target)
  return (
    <Combobox
      aria-label={t('target.picker')}
      placeholder={t('target.choose')}
      options={options}
      value={chosen}
      icon={<TargetIcon target={target} />}
      foldClassName={keepsLabel ? undefined : FOLD}
      className="h-control-sm w-auto max-w-40 shrink-0 gap-1.5 px-2"
      onValueChange={pick}
    />
  )
}

/**
 * The title repeats the full text, because the visible one may be truncated or folded away.
 */
function TargetLabel({ target }: { target: PaneTarget }) {
  const { t } = useTranslation('sftp')
  const text = isRemote(target) ? target.label : t('target.local')
  return (
    <span title={text} className="flex max-w-40 shrink-0 items-center gap-1.5 px-1.5 font-medium">
      <TargetIcon target={target} />
      <span className={`truncate ${FOLD}`}>{text}</span>
    </span>
  )
}

/**
 * Everything except a local target gets the hosts icon, also a pane without a target.
 */
function TargetIcon({ target }: { target: PaneTarget }) {
  return target.kind === 'local' ? <ComputerIcon className="text-muted" /> : <HostsIcon className="text-muted" />
}

/** The path as an editable field and as a list of parent folders. */
function PathBar({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation('sftp')
  const path = usePane(pane, shownPath)
  // Null means that nothing is being typed, and the field then shows the path. An empty draft is
  // still a draft: the ?? below falls back only on null or undefined, so the user can clear the
  // field.
  const draft = usePane(pane, ({ pathDraft }) => pathDraft)
  const isInvalid = usePane(pane, ({ pathProblem }) => pathProblem !== null)
  const isIdle = usePane(pane, ({ status }) => status === 'idle')
  const field = useRef<HTMLInputElement>(null)

  // Scrolls to the end, since the deepest folders tell most.
  useEffect(() => {
    // Effects run after the input is mounted, and the input is rendered unconditionally, so the
    // ref is set here.
    const input = field.current!
    // A ResizeObserver also reports once right after observe is called. Recreating it for each new
    // path therefore scrolls at once, and later reports cover changes in width.
    const observer = new ResizeObserver(() => {
      // While the user is typing, the scroll position belongs to the caret and must not jump.
      if (document.activeElement !== input) input.scrollLeft = input.scrollWidth
    })
    observer.observe(input)
    return () => observer.disconnect()
  }, [path])

  function onKeyDown({ key, nativeEvent }: KeyboardEvent): void {
    // During input method composition, Enter and Escape belong to the composition, so they must
    // neither submit nor discard the draft.
    if (isComposing(nativeEvent)) return
    if (key === 'Enter') pane.submitPathDraft()
    // Resetting the draft to null makes the field show the path again.
    if (key === 'Escape') pane.dispatch({ type: 'setPathDraft', value: null })
  }

  // The last crumb is disabled because it stands for the path already shown: of three crumbs, the
  // one at index 2. Labels go through shownName, but navigation uses the raw crumb, so a changed
  // display form never ends up in a path.
  const crumbs = breadcrumbs(path).map((crumb, at, { length }) => ({
    id: crumb,
    label: shownName(crumb),
    disabled: at === length - 1,
    onSelect: () => void pane.goTo(crumb),
  }))

  return (
    <div className="relative flex min-w-0 flex-1 items-center">
      <Input
        ref={field}
        aria-label={t('path.field')}
        autoComplete="off"
        value={draft ?? shownName(path)}
        invalid={isInvalid}
        disabled={isIdle}
        className="h-control-sm pr-7 pl-2 font-mono text-sm"
        onChange={({ target }) => pane.dispatch({ type: 'setPathDraft', value: target.value })}
        onKeyDown={onKeyDown}
      />
      <Menu
        align="end"
        items={crumbs}
        className="max-w-2xl font-mono text-sm **:data-disabled:font-bold"
        trigger={
          <IconButton label={t('path.crumbs')} disabled={path === ''} className="absolute right-0.5 size-6 text-muted">
            <ChevronIcon direction="down" className="size-3.5" />
          </IconButton>
        }
      />
    </div>
  )
}

function SelectionBar({ pane, folder }: { pane: PaneModel; folder: Folder }) {
  const { t } = useTranslation(['sftp', 'common'])
  // Hooks must run on every render, so without another pane this subscribes to its own pane
  // instead. The result only decides whether the copy button is enabled.
  const hasDestination = usePane(otherPane(pane) ?? pane, (state) => state.folder !== null)
  const isLocal = usePane(pane, ({ target }) => target.kind === 'local')
  const other = useOtherKind(pane)
  // Two local or two non-local sides make a copy, as the comparison is then true === true or false
  // === false. If just one side is local, local here means upload and local there means download.
  // With no other pane the value goes unused, since the button is not rendered.
  const copyKind = isLocal === (other === 'local') ? 'copy' : isLocal ? 'upload' : 'download'
  const selected = t('selection.count', { count: folder.selection.ids.size })

  function clear(): void {
    pane.dispatch({ type: 'clearSelection' })
    // The button disappears with the selection.
    focusList(pane)
  }

  // Both actions receive the folder from the props and take the entries from that same object, so
  // folder and entries belong together even if the pane has moved on since this render.
  return (
    <div role="toolbar" aria-label={t('selection.label')} className="@container/selection flex items-center gap-1">
      <span title={selected} className="mr-auto truncate pl-1.5 text-sm font-medium">
        {selected}
      </span>
      {other !== 'none' && (
        <Button
          size="sm"
          disabled={!hasDestination}
          onClick={() => copyToOtherPane(pane, folder, selectedEntries(folder))}
        >
          {t(`selection.${copyKind}`)}
        </Button>
      )}
      <Button
        size="sm"
        variant="caution"
        onClick={() => openFileDialog(pane, folder, { kind: 'delete', entries: selectedEntries(folder) })}
      >
        {t('common:actions.delete')}
      </Button>
      <Button size="sm" variant="text" title={t('selection.clear')} onClick={clear}>
        <CloseIcon className="hidden size-3.5 @max-xs/selection:block" />
        <span className="@max-xs/selection:sr-only">{t('selection.clear')}</span>
      </Button>
    </div>
  )
}

function ViewMenu({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation('sftp')
  const target = usePane(pane, (state) => state.target)
  const path = usePane(pane, shownPath)
  const showHidden = usePane(pane, (state) => state.showHidden)
  const folder = usePane(pane, (state) => state.folder)
  const roots = useLocalRoots(target.kind === 'local')

  const items: MenuEntry[] = [
    { id: 'hidden', label: t('toolbar.showHidden'), checked: showHidden, onSelect: () => pane.toggleHidden() },
  ]
  // Puts a separator before the group and derives its id from the first entry, for example
  // 'before-home'. The group must not be empty, because group[0] is read without a check.
  const addGroup = (...group: MenuEntry[]) => items.push({ id: `before-${group[0]!.id}`, type: 'separator' }, ...group)
  // Home and the roots appear once local roots have been loaded, so remote panes never show them.
  // The check mark goes to the root that rootOf finds for the shown path.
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
  // Looks at the target of the open folder, not at that of the pane, so the entry is missing while
  // no folder is open. The handler keeps the folder of this render for the dialog.
  if (folder?.target.kind === 'sftp') {
    const onSelect = () => openFileDialog(pane, folder, { kind: 'trash' })
    addGroup({ id: 'trash', label: t('toolbar.trash'), onSelect })
  }
  // Entering and leaving admin mode share one handler; only the label depends on asRoot.
  if (isRemote(target))
    addGroup({
      id: 'admin',
      label: target.asRoot ? t('admin.leave') : t('admin.open'),
      onSelect: () => toggleAdmin(pane),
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

/**
 * Returns the local file system roots, or an empty array while they load, after a failure or for a
 * pane that is not local. The fallback array is new on each call, so it should not serve as a hook
 * dependency.
 */
function useLocalRoots(isLocal: boolean): string[] {
  const { data, error } = useQuery({
    queryKey: ['fs', 'roots'],
    queryFn: () => invoke('fs.roots', {}),
    enabled: isLocal,
  })
  // Reporting from an effect keeps a failure from being reported again on every render.
  useEffect(() => {
    if (error && isLocal) reportError(error)
  }, [error, isLocal])
  // A disabled query can still return data that another local pane has cached under the same key,
  // so isLocal is checked here as well.
  return (isLocal && data?.roots) || []
}
