/*
 * Puts the hosts screen together: header, bar, notices, list with detail, and the dialog that is
 * open. `useScreen` supplies one screen object per render; it goes down as a prop, while a stable
 * getter in the context gives event handlers the latest one. Intents from elsewhere in the
 * application are turned into changes of that object once the lists are loaded. Dialogs are data
 * in the screen, and ScreenDialogs matches them with the current hosts before drawing them.
 */
import { type JSXElementConstructor, useCallback, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import type { Group, Host } from '#core-model/hosts/hosts'
import { Loading, lazyNamed } from '../../../frame/lazy.ts'
import { openAccountPage } from '../../../frame/navigation.ts'
import { cn } from '../../../kit/cn.ts'
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import {
  ChevronIcon,
  CloseIcon,
  FolderIcon,
  HostsIcon,
  InfoIcon,
  PlusIcon,
  SearchIcon,
  WarningIcon,
} from '../../../kit/icons.tsx'
import { Menu } from '../../../kit/layers/Menu.tsx'
import { MasterDetail } from '../../../kit/screens/MasterDetail.tsx'
import { useNow } from '../../../state/clock.ts'
import { isViewOnly } from '../../../state/entities.ts'
import { type Intents, useScreenIntent } from '../../../state/intents.ts'
import { notifications, useNotificationsStore } from '../../../state/notifications.ts'
import { useSyncState } from '../../../state/sync.ts'
import { ClosedVaults } from '../../../vaults/ClosedVaults.tsx'
import { useHostDrop } from '../browser/host-drag.ts'
import { HostBrowser } from '../browser/HostBrowser.tsx'
import { HostDetail } from '../detail/HostDetail.tsx'
import { followPresence } from '../detail/presence.tsx'
import { entryCount, hiddenAmong, hostsWithIds } from '../model/entries.ts'
import {
  ConfirmConnectMany,
  ConfirmDeleteGroup,
  ConfirmDeleteHosts,
  ConfirmMove,
  ConfirmSharing,
} from '../organize/Confirmations.tsx'
import { duplicateHost, idsOf, refreshLists } from '../organize/operations.ts'
import {
  activate,
  askForGroup,
  askToDeleteHosts,
  dropHosts,
  edit,
  editHosts,
  importHosts,
  newHost,
  openForHosts,
  showHost,
} from './actions.ts'
import type { DialogKind, HostsDialogProps, OpenDialog } from './dialog-props.ts'
import { HostsHeader } from './HostsHeader.tsx'
import { importMenu } from './menus.ts'
import { useScreenKeys } from './keys.ts'
import { rightsOver } from './rights.ts'
import { DamageNotice } from '../../profile/DamageNotice.tsx'
import { type Screen, ScreenContext, useScreen } from './screen.ts'
import { clearSelection, openFolder } from './selecting.ts'

/**
 * Drawn just when some vault belongs to a team, so its code is not loaded for people without one.
 */
const TeamPolicyReader = lazyNamed(() => import('./TeamPolicyReader.tsx'), 'TeamPolicyReader')

export function HostsScreen() {
  const { t } = useTranslation('hosts')
  const screen = useScreen()
  const { library, result, selected, isLoading } = screen
  // List and detail share this value, so that both reckon times from the same moment.
  const now = useNow(60_000)
  const search = useRef<HTMLInputElement>(null)
  const latest = useRef(screen)
  // Without dependencies this runs after each commit and before the browser paints, so a handler
  // called after that finds the screen that is displayed.
  useLayoutEffect(() => {
    latest.current = screen
  })
  // Its identity never changes, so as a context value it does not make the memoized consumers
  // render again; they call it when they need the screen.
  const getScreen = useCallback(() => latest.current, [])
  useScreenKeys(getScreen, search)
  useScreenIntent('hosts', (intent) => followIntent(screen, intent))
  // Passed directly, so that what it returns is the effect's cleanup when the screen unmounts.
  useEffect(followPresence, [])

  // While loading, missing lists prove nothing, so only an error counts as empty then. Afterwards
  // hosts and groups both have to be absent: no host but one group gives 1, which is not empty.
  // The header is told of emptiness only after loading, so a failure during it does not turn quick
  // connect into the first step.
  const isEmpty = isLoading ? screen.error !== null : library.hosts.length + library.groups.length === 0
  return (
    <ScreenContext value={getScreen}>
      <div className="@container/main flex size-full flex-col [--spacing-detail:clamp(19rem,31%,28rem)]">
        <HostsHeader screen={screen} searchRef={search} isEmpty={isEmpty && !isLoading} />
        {/* Fixed height: if a bar pushed the list down, a double click could hit another host. */}
        <div hidden={isEmpty} className="flex h-10 shrink-0 items-center justify-between gap-3 border-b pr-3 pl-2">
          {result.flat ? (
            <p role="status" className="truncate px-2 text-muted">
              {t('browse.results', { count: entryCount(result) })}
            </p>
          ) : (
            <Breadcrumb screen={screen} />
          )}
          {selected.length > 0 && <SelectionBar screen={screen} />}
        </div>
        <LinkFailure screen={screen} />
        {/* Its own notice is below, since this one would never go away. */}
        <ClosedVaults without="TEAM_ACCESS_ENDED" className="shrink-0 border-b px-4 py-2" />
        <EndedAccess screen={screen} />
        {!isLoading && <DamageNotice />}
        <MasterDetail
          list={<HostBrowser screen={screen} now={now} empty={<EmptyBody screen={screen} />} />}
          detail={!isLoading && <HostDetail screen={screen} now={now} />}
          showingDetail={screen.isDetailOpen && selected.length > 0}
          empty={isEmpty}
        />
      </div>
      <ScreenDialogs screen={screen} />
      <Loading>{screen.vaults.some(({ teamId }) => teamId) && <TeamPolicyReader set={screen.set} />}</Loading>
    </ScreenContext>
  )
}

/**
 * The link to ssh_config writes after a save has succeeded, and undoes what the file cannot hold. Only this tells why.
 */
function LinkFailure({ screen: { link, result } }: { screen: Screen }) {
  const { t } = useTranslation('hosts')
  // Shown just inside the linked group, where the hosts concerned are.
  if (!link?.error || result.currentGroupId !== link.groupId) return null
  return (
    <div className="shrink-0 border-b px-4 py-2">
      <Notice tone="warning" title={t('sshConfig.failedTitle')}>
        {link.error}
      </Notice>
    </div>
  )
}

/** Where the hosts of a vault were that the person can no longer open. Stays until it is dismissed. */
function EndedAccess({ screen: { vaults } }: { screen: Screen }) {
  const { t } = useTranslation(['hosts', 'common'])
  // Keeps the notifications that name a vault missing from the current list. Those without a vault
  // are left to other places.
  const ended = useNotificationsStore(({ items }) => items).filter(
    ({ source: { vaultId } }) => vaultId !== undefined && !vaults.some(({ id }) => id === vaultId),
  )
  // Until the vaults are loaded, all seem to be gone.
  if (ended.length === 0 || vaults.length === 0) return null
  // Removes the notifications themselves, so they are gone wherever else the store is displayed.
  const dismiss = () => {
    for (const { id } of ended) notifications.remove(id)
  }
  // The set joins equal texts: three notifications with two different bodies give a title of two
  // sentences.
  return (
    <div className="shrink-0 border-b px-4 py-2">
      <Notice
        tone="warning"
        title={[...new Set(ended.map(({ body }) => body))].join(' ')}
        action={
          <Button size="sm" onClick={dismiss}>
            {t('common:prompt.dismiss')}
          </Button>
        }
      >
        {t('accessEnded')}
      </Notice>
    </div>
  )
}

/** Returns false while the required lists are still loading. */
function followIntent(screen: Screen, intent: Intents['hosts']): boolean {
  if (screen.isLoading || screen.vaults.length === 0) return false
  // The steps run from general to particular: a folder is opened before its editor, and a host is
  // shown before its own.
  if (intent.newHost) newHost(screen)
  // Query and tags are cleared, since a flat search result would be displayed instead of the
  // folder.
  if (intent.group) screen.set({ query: '', tagIds: [], openGroupId: intent.group })
  // Needs both fields: a group with `edit` opens the folder and its editor, a group alone just the
  // folder.
  const group = intent.edit && intent.group ? screen.library.index.byId.get(intent.group) : undefined
  if (group) edit(screen, group)
  const host = screen.library.hosts.find(({ id }) => id === intent.select)
  // True even though no host was found, because the lists are loaded and waiting would not help.
  // The intent counts as handled, including one that never named a host.
  if (!host) return true
  showHost(screen, host)
  if (intent.edit) edit(screen, host)
  return true
}

/**
 * Puts null in front of the trail for the top level: a trail of a and b gives root, a, b. The step
 * equal to the current folder is plain text, the others are buttons.
 */
function Breadcrumb({ screen }: { screen: Screen }) {
  const { t } = useTranslation('hosts')
  return (
    <nav
      aria-label={t('browse.breadcrumb')}
      className="flex min-w-0 shrink-99 items-center overflow-clip [overflow-clip-margin:2px]"
    >
      {[null, ...screen.result.trail].map((group) => (
        <Step key={group?.id ?? ''} screen={screen} group={group} name={group?.name ?? t('browse.root')} />
      ))}
    </nav>
  )
}

/** Null is the top level. */
function Step({ screen, group, name }: { screen: Screen; group: Group | null; name: string }) {
  const groupId = group?.id ?? null
  // In a vault that can only be viewed there is no drop handler, so the step accepts no hosts. A
  // drop elsewhere goes to this step's group, with null for the top level.
  const { isOver, dropProps } = useHostDrop(
    isViewOnly(screen.vaults, group?.vaultId) ? undefined : (ids) => dropHosts(screen, ids, group),
  )
  // Shared by the text and the button, so that a step keeps its size when it becomes the current
  // one.
  const stepClass = 'truncate rounded-md px-2 py-1'
  return (
    <div {...dropProps} className="flex min-w-8 items-center">
      {group && <ChevronIcon className="size-3 text-subtle" />}
      {groupId === screen.result.currentGroupId ? (
        <span aria-current="page" className={cn(stepClass, 'font-semibold')}>
          {name}
        </span>
      ) : (
        <button
          type="button"
          className={cn(
            stepClass,
            'text-muted hover:bg-hover hover:text-text',
            isOver && 'bg-primary-surface outline-2 outline-primary outline-dashed',
          )}
          onClick={() => openFolder(screen, groupId)}
        >
          {name}
        </button>
      )}
    </div>
  )
}

/** For a single host, shown only if there is no room for the detail, which has the same actions. */
function SelectionBar({ screen }: { screen: Screen }) {
  const { t } = useTranslation('hosts')
  const { selected, result, vaults, link } = screen
  const count = selected.length
  // Set for exactly one host. It decides between the actions for one and for many: connect and
  // duplicate need it, while bulk editing needs its absence.
  const only = count === 1 ? selected[0] : undefined
  // View-only hosts lose edit, move and duplicate, and linked ones lose move as well. Pushing a
  // file changes no entry and stays, and deletion has its own flag.
  const { viewOnly, linked, deletable } = useMemo(
    () => rightsOver({ vaults, link }, selected),
    [vaults, link, selected],
  )
  // Selected hosts that the current list does not show. Of three selected with one hidden, the
  // count names both numbers, so that nobody acts on more hosts than expected. A single hidden
  // host is not offered for connecting.
  const hidden = useMemo(() => hiddenAmong(result, selected), [result, selected])
  return (
    <div
      role="toolbar"
      aria-label={t('select.bar')}
      className={cn('flex min-w-0 items-center gap-0.5 overflow-x-auto', only && '@wide/main:hidden')}
    >
      <IconButton size="sm" label={t('select.clear')} onClick={() => clearSelection(screen)}>
        <CloseIcon className="size-3.5" />
      </IconButton>
      <span role="status" className={only ? 'sr-only' : 'mr-2 shrink-0 text-sm font-semibold'}>
        {hidden > 0 ? t('select.countHidden', { count, hidden }) : t('select.count', { count })}
      </span>
      {only && hidden === 0 && (
        <Action variant="primary" onClick={() => activate(screen, only)}>
          {t('select.connect')}
        </Action>
      )}
      {!viewOnly && !only && <Action onClick={() => editHosts(screen, selected)}>{t('select.edit')}</Action>}
      {!viewOnly && !linked && (
        <Action aria-label={t('select.moveLabel')} onClick={() => askForGroup(screen, selected)}>
          {t('select.move')}
        </Action>
      )}
      <Action onClick={() => openForHosts(screen, 'push', selected)}>{t('select.pushFile')}</Action>
      {!viewOnly && only && <Action onClick={() => void duplicateHost(only.id)}>{t('select.duplicate')}</Action>}
      {deletable && (
        <Action className="text-danger" onClick={() => askToDeleteHosts(screen, selected)}>
          {t('select.delete')}
        </Action>
      )}
      <IconButton
        size="sm"
        label={t('detail.label')}
        aria-pressed={screen.isDetailOpen}
        className="aria-pressed:bg-pressed @wide/main:hidden"
        onClick={() => screen.set({ isDetailOpen: !screen.isDetailOpen })}
      >
        <InfoIcon />
      </IconButton>
    </div>
  )
}

/**
 * The props come last, so a caller can override the defaults, as the connect action does with its
 * primary variant.
 */
function Action(props: ButtonProps) {
  return <Button variant="text" size="sm" {...props} />
}

/** Explains why the list is empty, and offers what to do about it. */
function EmptyBody({ screen }: { screen: Screen }) {
  const { t } = useTranslation(['hosts', 'account', 'notifications'])
  const teamsAttention = useSyncState()?.teamsAttention
  const { error, result } = screen
  // Comes before the other cases, because after a failure an empty result is no sign that there
  // are no hosts.
  if (error)
    return (
      <EmptyState
        icon={<WarningIcon />}
        title={t('empty.failedTitle')}
        description={messageOf(error)}
        action={<Button onClick={refreshLists}>{t('select.refresh')}</Button>}
      />
    )
  // A search without matches says nothing about the folder, so it is ruled out before the folder
  // is looked at.
  if (result.flat)
    return (
      <EmptyState
        icon={<SearchIcon />}
        title={t('empty.searchTitle')}
        description={t('empty.searchDescription')}
        action={<Button onClick={() => screen.set({ query: '', tagIds: [] })}>{t('empty.clear')}</Button>}
      />
    )

  const addHost = (
    <Button variant="primary" onClick={() => newHost(screen)}>
      <PlusIcon />
      {t('toolbar.newHost')}
    </Button>
  )
  // Inside a folder there is something to go back to, so the import offers for a first start are
  // left out.
  if (result.currentGroupId !== null)
    return (
      <EmptyState
        icon={<FolderIcon />}
        title={t('empty.folderTitle')}
        description={t('empty.folderDescription')}
        action={addHost}
      />
    )
  // A person who has just joined a team looks for its hosts here.
  const isTeamWaiting = Boolean(teamsAttention)
  return (
    <EmptyState
      icon={<HostsIcon />}
      title={t('empty.title')}
      description={isTeamWaiting ? t('account:trust.attentionHint') : t('empty.description')}
      action={
        <>
          {isTeamWaiting && (
            <Button onClick={() => openAccountPage('teams')}>{t('notifications:actions.open-teams')}</Button>
          )}
          {addHost}
          <Button onClick={() => importHosts(screen)}>{t('toolbar.importSshConfig')}</Button>
          <Menu items={importMenu} trigger={<Button>{t('toolbar.importOther')}</Button>} />
        </>
      }
    />
  )
}

/**
 * The mapped type demands a component for each kind, with props that fit it, so a new kind does
 * not compile until it is listed. The confirmations are imported directly; the other dialogs load
 * their code when first drawn. Being at module level, the lazy components keep their identity
 * between renders.
 */
const DIALOGS: { [Kind in DialogKind]: JSXElementConstructor<HostsDialogProps<Kind>> } = {
  hostEditor: lazyNamed(() => import('../editor/HostEditor.tsx'), 'HostEditor'),
  groupEditor: lazyNamed(() => import('../editor/GroupEditor.tsx'), 'GroupEditor'),
  discover: lazyNamed(() => import('../find/DiscoverDialog.tsx'), 'DiscoverDialog'),
  tailscale: lazyNamed(() => import('../find/TailscaleImportDialog.tsx'), 'TailscaleImportDialog'),
  push: lazyNamed(() => import('../fleet/PushFileDialog.tsx'), 'PushFileDialog'),
  pull: lazyNamed(() => import('../fleet/PullFileDialog.tsx'), 'PullFileDialog'),
  inventory: lazyNamed(() => import('../fleet/InventoryDialog.tsx'), 'InventoryDialog'),
  installKey: lazyNamed(() => import('../../../keys/KeyInstallDialog.tsx'), 'KeyInstallDialog'),
  runSnippet: lazyNamed(() => import('../../snippets/runs/RunSnippetDialog.tsx'), 'RunSnippetDialog'),
  tmux: lazyNamed(() => import('../tmux/TmuxPickerDialog.tsx'), 'TmuxPickerDialog'),
  tags: lazyNamed(() => import('../organize/TagManager.tsx'), 'TagManager'),
  bulkEdit: lazyNamed(() => import('../organize/BulkEditDialog.tsx'), 'BulkEditDialog'),
  moveToGroup: lazyNamed(() => import('../organize/MoveToGroupDialog.tsx'), 'MoveToGroupDialog'),
  moveCopy: lazyNamed(() => import('../organize/MoveCopyDialog.tsx'), 'MoveCopyDialog'),
  confirmSharing: ConfirmSharing,
  confirmMove: ConfirmMove,
  deleteHosts: ConfirmDeleteHosts,
  deleteGroup: ConfirmDeleteGroup,
  connectMany: ConfirmConnectMany,
}

function ScreenDialogs({ screen: { dialog, library, set } }: { screen: Screen }) {
  // Closes just the dialog this was made for. If dialog A reports its closing after B has replaced
  // it, the comparison fails and the empty change leaves B open.
  const onClose = () => set((current) => (current.dialog === dialog ? { dialog: undefined } : {}))
  const current = useMemo(() => dialog && withCurrentHosts(dialog, library.hosts), [dialog, library.hosts])
  // A dialog is set, but none of its hosts is left.
  const isMoot = dialog !== undefined && !current
  // State must not change during rendering, so the dialog is closed afterwards. Without
  // dependencies the check runs after each render, and it ends by itself: once the dialog is
  // undefined, it is no longer moot.
  useEffect(() => {
    if (isMoot) onClose()
  })
  return <Loading>{current && draw(current, library, onClose)}</Loading>
}

/** Without the hosts that were deleted or moved to another vault meanwhile. Undefined if it was about no others. */
function withCurrentHosts(dialog: OpenDialog, hosts: readonly Host[]): OpenDialog | undefined {
  // Dialogs that are not about hosts pass through unchanged, with the same reference.
  if (!('hosts' in dialog.inputs)) return dialog
  // Looks the ids up in the current list, so the dialog also gets the hosts' latest data. Of three
  // hosts with one deleted, two are left; with none left, the result is undefined and the dialog
  // closes.
  const left = hostsWithIds(hosts, new Set(idsOf(dialog.inputs.hosts)))
  // Builds a copy, so the dialog stored in the screen keeps its identity, which `onClose`
  // compares.
  return left.length > 0 ? ({ ...dialog, inputs: { ...dialog.inputs, hosts: left } } as OpenDialog) : undefined
}

/**
 * The type parameter ties the inputs to the component of the same kind, a link that is lost when
 * the kinds are treated as a plain union.
 */
function draw<Kind extends DialogKind>(
  { kind, inputs }: OpenDialog<Kind>,
  library: Screen['library'],
  onClose: () => void,
) {
  const Dialog: JSXElementConstructor<HostsDialogProps<Kind>> = DIALOGS[kind]
  // The key stays the same within a kind, so refreshed hosts arrive as new props and the open
  // dialog keeps what was entered.
  return <Dialog key={kind} {...inputs} library={library} onClose={onClose} />
}
