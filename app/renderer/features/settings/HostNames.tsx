/*
 * Draws the hosts of an import as a scrolling virtual list, so that a long one does not put all
 * its rows into the page.
 */
import { useTranslation } from 'react-i18next'
import { VirtualList } from '../../kit/screens/VirtualList.tsx'

/** The hosts that an import brings. There may be 20,000. */
export function HostNames({ hosts }: { hosts: readonly { label: string; address: string; group?: string }[] }) {
  const { t } = useTranslation('settings')
  if (hosts.length === 0) return null
  // The estimate of 24 pixels is a line height of 20 plus 2 of padding above and below, so it has
  // to change with those classes. An address equal to the label is left out, since the row would
  // say it twice.
  return (
    <VirtualList
      role="list"
      aria-label={t('backups.hosts', { count: hosts.length })}
      tabIndex={0}
      items={hosts}
      estimateSize={24}
      inset={6}
      className="h-auto max-h-44 rounded-lg border"
      renderItem={({ label, address, group }) => (
        <div role="listitem" className="flex gap-3 px-3 py-0.5 text-sm/5">
          <span className="min-w-0 flex-1 truncate">
            {label}
            {group && <span className="text-muted"> · {group}</span>}
          </span>
          {address !== label && <span className="max-w-1/2 truncate font-mono text-muted">{address}</span>}
        </div>
      )}
    />
  )
}
