/*
 * Shows the way from the top level to the open folder. The top level is put in front of the trail
 * as null, and every step is drawn by the same component, which opens its folder on a click and
 * takes hosts dropped on it.
 */
import { useTranslation } from 'react-i18next'
import type { Group } from '#core-model/hosts/hosts'
import { cn } from '../../../kit/cn.ts'
import { ChevronIcon } from '../../../kit/icons.tsx'
import { isViewOnly } from '../../../state/entities.ts'
import { dropHosts } from '../screen/actions.ts'
import type { Screen } from '../screen/screen.ts'
import { openFolder } from '../screen/selecting.ts'
import { useHostDrop } from './host-drop.ts'

export function Breadcrumb({ screen }: { screen: Screen }) {
  const { t } = useTranslation('hosts')
  return (
    <nav aria-label={t('browse.breadcrumb')} className="flex min-w-0 items-center">
      {[null, ...screen.result.trail].map((group) => (
        <Step key={group?.id ?? ''} screen={screen} group={group} name={group?.name ?? t('browse.root')} />
      ))}
    </nav>
  )
}

/** Null is the top level. */
function Step({ screen, group, name }: { screen: Screen; group: Group | null; name: string }) {
  // The top level has the id null, which equals currentGroupId when no folder is open. That step
  // is then plain text marked as the current page, not a button.
  const groupId = group?.id ?? null
  // In a view-only vault there is no drop handler. The handler sits on the wrapper, so it also
  // covers the current step, but only the button shows the outline while hosts are dragged over
  // it.
  const { isOver, dropProps } = useHostDrop(
    isViewOnly(screen.vaults, group?.vaultId) ? undefined : (ids) => dropHosts(screen, ids, group),
  )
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
