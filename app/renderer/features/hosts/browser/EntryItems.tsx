import type { TFunction } from 'i18next'
import { Cloud } from 'lucide-react'
import { type ComponentProps, type DragEvent, type ReactNode, createContext, memo, use } from 'react'
import { useTranslation } from 'react-i18next'
import type { CloudSyncConfig, Group, Host } from '#core-model/hosts/hosts'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import { hostTabColor } from '#core-model/hosts/tab-color'
import { cn } from '../../../kit/cn.ts'
import { Badge } from '../../../kit/display/Badge.tsx'
import { DottedName } from '../../../kit/display/DottedName.tsx'
import { GlyphTile } from '../../../kit/display/GlyphTile.tsx'
import { HostGlyph } from '../../../kit/display/HostGlyph.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { TabColorMark } from '../../../kit/display/TabColor.tsx'
import { VaultBadge } from '../../../kit/display/VaultBadge.tsx'
import { FolderIcon, icon } from '../../../kit/icons.tsx'
import { FlatRow } from '../../../kit/screens/FlatRow.tsx'
import { RowMenu } from '../../../kit/screens/RowMenu.tsx'
import { hostName } from '../../../state/host-names.ts'
import { PresenceAvatars } from '../detail/presence.tsx'
import type { Library } from '../model/browse.ts'
import { entryDomId, entryKey } from '../model/entries.ts'
import { type FolderEntry, groupPath } from '../model/groups.ts'
import { tagNamesOf } from '../model/tags.ts'
import type { ReachView } from '../reach/reach-watcher.ts'
import { useReachability } from '../reach/reachability.ts'
import { activate, dropHosts } from '../screen/actions.ts'
import { folderMenu, hostMenu } from '../screen/menus.ts'
import { type HostsView, type LiveState, useGetScreen } from '../screen/screen.ts'
import { chooseEntry, pointAt, targetsOf } from '../screen/selecting.ts'
import { startHostDrag, useHostDrop } from './host-drag.ts'
import { usageOf } from './usage.ts'

const CloudIcon = icon(Cloud)

/** The cells of the list view, for both header and rows. The later ones show only if the list is wide enough. */
export const CELL = {
  name: 'flex min-w-0 flex-4 items-center gap-2',
  address: 'min-w-0 flex-4 truncate @max-xl:hidden',
  system: 'w-32 shrink-0 truncate @max-3xl:hidden',
  where: 'flex min-w-0 flex-4 @max-5xl:hidden',
  /** Among hosts from all folders, the folder tells those of the same name apart. */
  path: 'flex min-w-0 flex-5 items-center gap-1.5',
  status: 'flex w-34 shrink-0',
}

/** Whether a column shows: only if at least one host has a value for it. */
export interface TableColumns {
  hasSystem: boolean
  hasWhere: boolean
}

/**
 * How many entries are listed. Not a prop: each letter of a search changes it, and only the frames of the entries need
 * it, not what is in them.
 */
export const EntryCount = createContext(0)

/** Props of every entry. Plain values only, so that a memoized entry renders only when one of them changes. */
interface EntryProps {
  view: HostsView
  /** Whether the cursor is on it. */
  current: boolean
  viewOnly: boolean
  /** Whether there are several, so that an entry may have to name its own. */
  hasVaults: boolean
  posInSet: number
}

interface HostItemProps extends EntryProps, TableColumns {
  host: Host
  library: Library
  selected: boolean
  /** Whether the detail beside the list shows it. */
  isShown: boolean
  /** Shows the host's folder, in a list of hosts from all folders. */
  showsPath: boolean
  showsReach: boolean
  live: LiveState | undefined
  lastUsedAt: number | undefined
  now: number
}

export const HostItem = memo(function HostItem(props: HostItemProps) {
  const { host, library, view, viewOnly } = props
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()

  function onDragStart({ dataTransfer }: DragEvent): void {
    startHostDrag(
      dataTransfer,
      targetsOf(getScreen(), host).map(({ id }) => id),
    )
  }

  const target = library.targetOf(host)
  const system = resolveOs(host)?.label
  const path = props.showsPath ? groupPath(host.parentGroupId, library.index) : null
  const where = joined(path, ...tagNamesOf(host, library.tagsById).map((name) => `#${name}`))
  const label = props.showsPath ? hostName(host) : host.label
  const name = (
    <>
      <TabColorMark color={hostTabColor(host, library.index.byId)} />
      <EntryName text={label} />
      {props.showsReach && <Reach hostId={host.id} target={target} />}
    </>
  )
  const vault = props.hasVaults && <VaultBadge vaultId={host.vaultId} />
  // That a host was never used is true of too many to be worth a line.
  const isUsed = props.live !== undefined || props.lastUsedAt !== undefined
  const usage = isUsed ? usageOf(props.live, props.lastUsedAt, props.now) : undefined
  const status = usage && <StateDot {...usage} />
  const presence = <PresenceAvatars hostId={host.id} />
  const readOnly = viewOnly && <Badge tone="neutral">{t('list.readOnly')}</Badge>
  return (
    <EntryFrame
      {...props}
      entry={host}
      spokenName={[label, target, usage?.label].filter(Boolean).join(', ')}
      menuLabel={() => t('list.actions', { label })}
      dragProps={viewOnly ? undefined : { draggable: true, onDragStart }}
    >
      {view === 'list' ? (
        <>
          <span className={CELL.name}>
            <HostGlyph host={host} size="sm" />
            {name}
            {!props.showsPath && vault}
            {readOnly}
            {presence}
          </span>
          <span aria-hidden title={target} className={`${CELL.address} font-mono text-sm text-muted`}>
            {target}
          </span>
          {props.hasSystem && <span className={`${CELL.system} text-sm text-muted`}>{system}</span>}
          {props.hasWhere && (
            <span className={`${props.showsPath ? CELL.path : CELL.where} text-sm text-muted`}>
              {props.showsPath && vault}
              <span title={where} className="truncate">
                {where}
              </span>
            </span>
          )}
          <span aria-hidden className={CELL.status}>
            {status}
          </span>
        </>
      ) : (
        <>
          <HostGlyph host={host} />
          <span className="-mt-0.5 flex min-h-19 min-w-0 flex-1 flex-col">
            <span className="flex items-center gap-1.5 pr-5">{name}</span>
            <span aria-hidden title={target} className="line-clamp-2 font-mono text-sm wrap-anywhere text-muted">
              <DottedName>{target}</DottedName>
            </span>
            {where && (
              <span title={where} className="mt-0.5 line-clamp-2 text-xs wrap-anywhere text-muted">
                {where}
              </span>
            )}
            <span className="mt-auto flex flex-wrap items-center gap-x-1.5 gap-y-1 pt-1 text-xs text-muted">
              {status && <span aria-hidden>{status}</span>}
              {!status && system && <span className="truncate">{system}</span>}
              {vault}
              {presence}
              {readOnly}
            </span>
          </span>
        </>
      )}
    </EntryFrame>
  )
})

const joined = (...texts: (string | null | undefined)[]): string => texts.filter(Boolean).join(' · ')

interface FolderItemProps extends EntryProps, FolderEntry {
  /** The groups above it, for one that a search has found. */
  path: string | null
}

export const FolderItem = memo(function FolderItem({ group, hostCount, path, ...entry }: FolderItemProps) {
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()
  const { isOver, dropProps } = useHostDrop(entry.viewOnly ? undefined : (ids) => dropHosts(getScreen(), ids, group))
  const count = t('browse.folderHosts', { count: hostCount })
  const vault = entry.hasVaults && <VaultBadge vaultId={group.vaultId} />
  const name = (
    <>
      <EntryName text={group.name} />
      {group.cloudSync?.enabled && <CloudBadge provider={group.cloudSync.provider} />}
    </>
  )
  return (
    <EntryFrame
      {...entry}
      entry={group}
      spokenName={group.name}
      menuLabel={() => t('folder.actions', { name: group.name })}
      dropTarget={isOver}
      dragProps={dropProps}
    >
      {entry.view === 'list' ? (
        <>
          <span className={CELL.name}>
            <FolderIcon className="mx-1 fill-primary/20 text-primary" />
            {name}
            {vault}
          </span>
          {path && <span className={`${CELL.address} text-sm text-muted`}>{path}</span>}
          <span className={`${CELL.status} text-xs text-muted`}>{count}</span>
        </>
      ) : (
        <>
          <GlyphTile glyph={<FolderIcon className="fill-primary/20" />} />
          <span className="-my-0.5 flex min-w-0 flex-col">
            <span className="flex items-center gap-1.5 pr-5">{name}</span>
            <span className="flex flex-wrap items-center gap-x-1.5 gap-y-1 text-sm text-muted">
              {joined(path, count)}
              {vault}
            </span>
          </span>
        </>
      )}
    </EntryFrame>
  )
})

/** Hidden, like all that is part of the spoken name, because the description would repeat it. */
const EntryName = ({ text }: { text: string }) => (
  <span aria-hidden className="truncate font-semibold">
    {text}
  </span>
)

function CloudBadge({ provider }: Pick<CloudSyncConfig, 'provider'>) {
  const { t } = useTranslation('hosts')
  const label = t('cloud.badge', { provider: provider === 'aws-ec2' ? 'AWS EC2' : provider })
  return (
    <span role="img" aria-label={label} title={label} className="flex">
      <Badge tone="neutral">
        <CloudIcon className="size-3" />
        {t('cloud.badgeShort')}
      </Badge>
    </span>
  )
}

interface EntryFrameProps extends EntryProps {
  entry: Group | Host
  /** What a screen reader says first. Everything else that the entry shows is its description. */
  spokenName: string
  menuLabel: () => string
  selected?: boolean
  isShown?: boolean
  dropTarget?: boolean
  dragProps: ComponentProps<'div'> | undefined
  children: ReactNode
}

/** The row or card of a folder or host: an option of the list box, with its clicks and its menu. */
function EntryFrame(props: EntryFrameProps) {
  const { entry, view, current, selected = false, isShown = false, dropTarget, menuLabel } = props
  const isTinted = selected || isShown
  const count = use(EntryCount)
  const getScreen = useGetScreen()
  const menu = () => (entry.type === 'host' ? hostMenu(getScreen(), entry) : folderMenu(getScreen(), entry))
  const id = entryDomId(entryKey(entry))
  const children = (
    <span id={`${id}-texts`} className="contents">
      {props.children}
    </span>
  )
  const rowProps: ComponentProps<'div'> = {
    id,
    role: 'option',
    'aria-label': props.spokenName,
    'aria-describedby': `${id}-texts`,
    'aria-selected': selected,
    'aria-posinset': props.posInSet,
    'aria-setsize': count,
    onClick: ({ ctrlKey, metaKey, shiftKey }) =>
      chooseEntry(getScreen(), entry, { toggle: ctrlKey || metaKey, range: shiftKey }),
    onDoubleClick: () => activate(getScreen(), entry),
    onContextMenu: () => pointAt(getScreen(), entry),
    ...props.dragProps,
  }
  if (view === 'list')
    return (
      <FlatRow
        menu={menu}
        menuLabel={menuLabel}
        rowProps={rowProps}
        selected={isTinted}
        current={current}
        dropTarget={dropTarget}
        className="h-row"
      >
        {children}
      </FlatRow>
    )
  return (
    <RowMenu
      items={menu}
      label={menuLabel}
      moreClassName="absolute top-2 right-1.5 size-6"
      moreOnHover={!current}
      rowProps={rowProps}
      selected={isTinted}
      className={cn(
        'relative flex min-w-0 gap-3 rounded-lg border px-3 py-2.5 -outline-offset-1 outline-primary',
        isTinted || dropTarget
          ? 'border-primary/60 bg-primary-surface'
          : 'bg-surface shadow-control hover:bg-surface-hover',
        dropTarget ? 'outline-2 outline-dashed' : current && 'outline-2',
      )}
    >
      {children}
    </RowMenu>
  )
}

/** How fast it answers, and no sign, since that would say "Connected". The host is checked while this is mounted. */
function Reach({ hostId, target }: { hostId: string; target: string }) {
  const { t } = useTranslation('hosts')
  const view = useReachability(hostId, target)
  if (!view) return null
  const label = reachLabel(t, view)
  if (view.state === 'down') return <StateDot compact tone="error" label={label} />
  return (
    <span title={label} className="relative shrink-0 text-xs text-subtle tabular-nums">
      <span aria-hidden>{view.state === 'up' ? `${view.ms} ms` : view.state === 'checking' ? '…' : '?'}</span>
      <span className="sr-only">{label}</span>
    </span>
  )
}

function reachLabel(t: TFunction<'hosts'>, view: ReachView): string {
  if (view.state === 'up') return t('reach.up', { ms: view.ms })
  if (view.state === 'down') return t(`reach.down.${view.outcome}`)
  return view.state === 'unknown' ? t(`reach.unknown.${view.why}`) : t(`reach.${view.state}`)
}
