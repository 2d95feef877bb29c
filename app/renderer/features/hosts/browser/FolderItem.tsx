/*
 * Draws one folder of the host browser, as a table row or as a card, and takes hosts that are
 * dropped on it. The name with its badge and the host count are built once and then placed in
 * whichever layout `entry.view` asks for. The frame around both gets the shared entry props, the
 * menu label and the drop handlers, and is told while a drag is over the folder.
 */
import { Cloud } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import type { CloudSyncConfig } from '#core-model/hosts/hosts'
import { Badge } from '../../../kit/display/Badge.tsx'
import { GlyphTile } from '../../../kit/display/GlyphTile.tsx'
import { FolderIcon, icon } from '../../../kit/icons.tsx'
import type { FolderEntry } from '../model/groups.ts'
import { dropHosts } from '../screen/actions.ts'
import { useGetScreen } from '../screen/screen.ts'
import { CELL } from './columns.ts'
import { EntryFrame, type EntryProps } from './EntryFrame.tsx'
import { useHostDrop } from './host-drop.ts'

const CloudIcon = icon(Cloud)

/**
 * `group` and `hostCount` are taken out here; the remaining props go on to the frame untouched.
 */
export const FolderItem = memo(function FolderItem({ group, hostCount, ...entry }: EntryProps & FolderEntry) {
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()
  // A view-only folder passes undefined and so gets no drop handlers. The screen is fetched inside
  // the callback, at the drop and not at drawing.
  const { isOver, dropProps } = useHostDrop(entry.viewOnly ? undefined : (ids) => dropHosts(getScreen(), ids, group))
  const count = t('browse.folderHosts', { count: hostCount })
  const name = (
    <>
      <span className="truncate font-semibold">{group.name}</span>
      {group.cloudSync?.enabled && <CloudBadge provider={group.cloudSync.provider} />}
    </>
  )
  return (
    <EntryFrame
      {...entry}
      entry={group}
      menuLabel={t('folder.actions', { name: group.name })}
      dropTarget={isOver}
      dragProps={dropProps}
    >
      {entry.view === 'list' ? (
        <>
          <span className={CELL.name}>
            <FolderIcon className="mx-1 fill-primary/20 text-primary" />
            {name}
          </span>
          <span className={`${CELL.status} text-xs text-muted`}>{count}</span>
        </>
      ) : (
        <>
          <GlyphTile glyph={<FolderIcon className="fill-primary/20" />} />
          <span className="-my-0.5 flex min-w-0 flex-col">
            <span className="flex items-center gap-1.5 pr-5">{name}</span>
            <span className="text-sm text-muted">{count}</span>
          </span>
        </>
      )}
    </EntryFrame>
  )
})

/**
 * Role `img` hides the short text inside from screen readers, so the full label with the provider
 * is their only text, and the tooltip for everyone else.
 */
function CloudBadge({ provider }: Pick<CloudSyncConfig, 'provider'>) {
  const { t } = useTranslation('hosts')
  // An id other than `aws-ec2` appears in the label as it is.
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
