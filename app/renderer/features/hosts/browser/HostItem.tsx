/*
 * Draws one host of the browser, as a table row or as a card, and lets it be dragged to a folder.
 * Name, state, presence and the read-only badge are built first, because both layouts use them in
 * different places. The row has separate cells for system and for folder with tags, shown as the
 * table flags say; the card joins these into one line and ignores the flags. Live state, last use
 * and the current time all come in as props, so the item keeps no clock of its own.
 */
import { type DragEvent, memo } from 'react'
import { useTranslation } from 'react-i18next'
import type { Host } from '#core-model/hosts/hosts'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import { hostTabColor } from '#core-model/hosts/tab-color'
import { hostTarget } from '../../../format/host-display.ts'
import { Badge } from '../../../kit/display/Badge.tsx'
import { HostGlyph } from '../../../kit/display/HostGlyph.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { TabColorMark } from '../../../kit/display/TabColor.tsx'
import { PresenceAvatars } from '../detail/PresenceAvatars.tsx'
import type { Library } from '../model/browse.ts'
import { startHostDrag } from '../model/drag.ts'
import { groupPath } from '../model/groups.ts'
import { tagNamesOf } from '../model/tags.ts'
import { ReachDot } from '../reach/ReachDot.tsx'
import type { LiveState } from '../screen/live-sessions.ts'
import { useGetScreen } from '../screen/screen.ts'
import { targetsOf } from '../screen/selecting.ts'
import { CELL, type TableColumns } from './columns.ts'
import { EntryFrame, type EntryProps } from './EntryFrame.tsx'
import { usageOf } from './usage.ts'

/**
 * `memo` compares these one by one and by identity: an item is skipped only while each of them,
 * `library` included, is the same as before.
 */
interface HostItemProps extends EntryProps, TableColumns {
  host: Host
  library: Library
  selected: boolean
  /** Shows the host's folder, in a list of hosts from all folders. */
  showsPath: boolean
  showsReach: boolean
  /**
   * Takes precedence over the last use; undefined lets the state fall back to it.
   */
  live: LiveState | undefined
  /**
   * Undefined reads as never used.
   */
  lastUsedAt: number | undefined
  /**
   * The moment that "ago" texts are counted from. A new value draws the item again even if nothing
   * else changed.
   */
  now: number
}

export const HostItem = memo(function HostItem(props: HostItemProps) {
  const { host, library, view, viewOnly } = props
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()

  // Attached only if the host is not view-only. The targets are worked out when the drag starts,
  // from the screen at that moment, so a drag can carry more hosts than the one under the pointer.
  function onDragStart({ dataTransfer }: DragEvent): void {
    startHostDrag(
      dataTransfer,
      targetsOf(getScreen(), host).map(({ id }) => id),
    )
  }

  const system = resolveOs(host)?.label
  // Null outside a flat list, and `joined` then leaves the tags alone: with the tags "web" and
  // "eu" the text is "web · eu".
  const path = props.showsPath ? groupPath(host.parentGroupId, library.index) : null
  const where = joined(path, ...tagNamesOf(host, library.tagsById))
  const name = (
    <>
      <TabColorMark color={hostTabColor(host, library.index.byId)} />
      <span className="truncate font-semibold">{host.label}</span>
      {props.showsReach && <ReachDot hostId={host.id} />}
    </>
  )
  const status = <StateDot {...usageOf(props.live, props.lastUsedAt, props.now)} />
  const presence = <PresenceAvatars hostId={host.id} />
  const readOnly = viewOnly && <Badge tone="neutral">{t('list.readOnly')}</Badge>
  return (
    <EntryFrame
      {...props}
      entry={host}
      menuLabel={t('list.actions', { label: host.label })}
      dragProps={viewOnly ? undefined : { draggable: true, onDragStart }}
    >
      {view === 'list' ? (
        <>
          <span className={CELL.name}>
            <HostGlyph host={host} size="sm" />
            {name}
            {readOnly}
            {presence}
          </span>
          <span className={`${CELL.address} font-mono text-sm text-muted`}>{hostTarget(host)}</span>
          {props.hasSystem && <span className={`${CELL.system} text-sm text-muted`}>{system}</span>}
          {props.hasWhere && <span className={`${CELL.where} text-sm text-muted`}>{where}</span>}
          <span className={CELL.status}>{status}</span>
        </>
      ) : (
        <>
          <HostGlyph host={host} />
          <span className="-mt-0.5 flex min-w-0 flex-1 flex-col">
            <span className="flex items-center gap-1.5 pr-5">{name}</span>
            <span className="truncate font-mono text-sm text-muted">{hostTarget(host)}</span>
            {(system || where) && <span className="mt-1 truncate text-xs text-muted">{joined(system, where)}</span>}
            <span className="mt-auto flex flex-wrap items-center gap-x-1.5 gap-y-1 pt-1">
              {status}
              {presence}
              {readOnly}
            </span>
          </span>
        </>
      )}
    </EntryFrame>
  )
})

/**
 * Skips null, undefined and empty texts, so that no separator is left over: "Linux" and an empty
 * text give "Linux". With nothing to join the result is empty and therefore falsy, by which the
 * card drops the whole line.
 */
const joined = (...texts: (string | null | undefined)[]): string => texts.filter(Boolean).join(' · ')
