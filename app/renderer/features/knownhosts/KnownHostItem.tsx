/*
 * Draws a known host entry as a list row, with its name, badges, fingerprint, date and linked
 * saved hosts, and provides the badges for other views of an entry. The row props of the list are
 * passed through to the row itself.
 */
import { useTranslation } from 'react-i18next'
import type { KnownHost } from '#core-model/hosts/hosts'
import { DATE, formatDate } from '../../format/dates.ts'
import { Badge } from '../../kit/display/Badge.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { KnownHostsIcon } from '../../kit/icons.tsx'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import type { RecordRowProps } from '../../kit/screens/RecordList.tsx'
import { useLinkedHosts } from './entries.ts'
import { HostLinks } from './host-links.ts'
import { entryName } from './names.ts'

interface KnownHostItemProps extends RecordRowProps {
  entry: KnownHost
  links: HostLinks
  readOnly: boolean
}

/** More than fit into a row. A wildcard may match thousands. */
const NAMED_HOSTS = 20

export function KnownHostItem({ entry, links, readOnly, ...row }: KnownHostItemProps) {
  const { t } = useTranslation('knownhosts')
  const linked = useLinkedHosts(links, entry)
  const name = entryName(entry, linked)
  // With 25 linked hosts, the first 20 labels are joined. The result is undefined while the hosts
  // are still being looked up.
  const names = linked
    ?.slice(0, NAMED_HOSTS)
    .map(({ label }) => label)
    .join(', ')
  // Stays undefined during the lookup and is then filtered out of the meta line, which shows just
  // the date. After that, no host, one host and several hosts each get their own text.
  const owners =
    linked &&
    (linked.length === 0
      ? t('list.noSavedHost')
      : t(linked.length === 1 ? 'list.savedHost' : 'list.savedHosts', { name: names, names }))
  return (
    <ListRow
      {...row}
      menuLabel={t('actions.moreFor', { name })}
      leading={<GlyphTile tone={entry.marker === 'revoked' ? 'neutral' : 'primary'} glyph={<KnownHostsIcon />} />}
      title={name}
      badge={
        <>
          <EntryBadges entry={entry} />
          {readOnly && <Badge tone="neutral">{t('list.readOnly')}</Badge>}
        </>
      }
      subtitle={entry.fingerprintSha256}
      monoSubtitle
      meta={[t('list.added', { date: formatDate(entry.createdAt, DATE) }), owners].filter(Boolean).join(' · ')}
    />
  )
}

/**
 * The key type has a badge in any case. A marker adds a second one if it is 'revoked' or
 * 'cert-authority'.
 */
export function EntryBadges({ entry: { keyType, marker } }: { entry: KnownHost }) {
  const { t } = useTranslation('knownhosts')
  return (
    <>
      <Badge tone="neutral">{keyType}</Badge>
      {marker === 'revoked' && <Badge tone="danger">{t('markers.revoked')}</Badge>}
      {marker === 'cert-authority' && <Badge>{t('markers.certAuthority')}</Badge>}
    </>
  )
}
