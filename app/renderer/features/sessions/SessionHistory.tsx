/*
 * Shows the person's own past connections, newest first, with a search, a way to clear them and a
 * button to connect again. HistoryTools and SessionHistory are placed apart on the screen; they
 * share the search text through their props and the entries through the same history query.
 * SessionHistory filters the entries by owner, builds a search text for each and gives the matches
 * to a virtual list. Each row then gets its action from connectorOf, which decides how, and
 * whether, the entry can be opened again.
 */
import { memo, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { hostKeywords } from '#core-model/hosts/host-search'
import type { Host } from '#core-model/hosts/hosts'
import type { ConnectionHistory } from '#core-model/records/history'
import { personalVault } from '#core-model/records/personal-vault'
import { findIn } from '#core-model/records/vault-records'
import { filterTexts, searchable } from '#core-model/text/search'
import { invoke } from '../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { SearchField } from '../../kit/controls/SearchField.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { HostGlyph } from '../../kit/display/HostGlyph.tsx'
import { LoadFailure } from '../../kit/display/LoadFailure.tsx'
import { HistoryIcon, PromptIcon } from '../../kit/icons.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { reportError } from '../../kit/layers/toast.ts'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import { VirtualList } from '../../kit/screens/VirtualList.tsx'
import { useConnectionHistory, useIsOwn, useVaults } from '../../state/entities.ts'
import { useHostNames } from '../../state/host-names.ts'
import { useHostContext } from '../../state/host-resolver.ts'
import { openHosts, openTelnet } from '../../workspace/open-hosts.ts'
import { openSftpForHost } from '../../workspace/open-sftp.ts'
import { tabs } from '../../workspace/tabs.ts'
import { useHostsById } from './session-rows.ts'

/**
 * The height of one row in pixels, which the virtual list uses as its estimate. Keep it in step
 * with the row's density and bottom padding.
 */
const ROW_PX = 50

interface HistoryToolsProps {
  search: string
  onSearch: (search: string) => void
}

/** Controls for the screen's tool bar. */
export function HistoryTools({ search, onSearch }: HistoryToolsProps) {
  // The clear button is disabled while the history is loading and when none of its entries is the
  // person's own, even if others' entries are there.
  const { t } = useTranslation('sessions')
  const { data, refetch } = useConnectionHistory()
  const isOwn = useIsOwn()
  const [isConfirming, setConfirming] = useState(false)

  // Closes the dialog at once, without waiting for the answer. The list is fetched again only if
  // clearing succeeds; if it fails, the error is reported and the list stays as it was.
  function clear(): void {
    setConfirming(false)
    invoke('history.clear', { kind: 'connection' }).then(() => refetch(), reportError)
  }

  return (
    <>
      <SearchField
        aria-label={t('history.search')}
        placeholder={t('history.searchPlaceholder')}
        value={search}
        onChange={onSearch}
        className="w-80"
      />
      <Button className="ml-auto" disabled={!data?.some(isOwn)} onClick={() => setConfirming(true)}>
        {t('history.clear')}
      </Button>
      <ConfirmDialog
        destructive
        open={isConfirming}
        title={t('history.clearTitle')}
        description={t('history.clearBody')}
        confirmLabel={t('history.clearConfirm')}
        onConfirm={clear}
        onCancel={() => setConfirming(false)}
      />
    </>
  )
}

export function SessionHistory({ search }: Pick<HistoryToolsProps, 'search'>) {
  const { t } = useTranslation('sessions')
  const { data, isPending, error, refetch } = useConnectionHistory()
  const hosts = useHostsById()
  // Until the vaults have loaded, the search for the personal one runs on an empty list.
  const home = personalVault(useVaults().data ?? [])?.id
  const isOwn = useIsOwn()
  // An own entry that names a host counts in whichever vault it lies. One without a host, a quick
  // connection, counts only in the personal vault.
  const entries = useMemo(() => {
    // Otherwise, a teammate could put an address of their choice among those that the person has connected to.
    const own = data?.filter((entry) => isOwn(entry) && (entry.hostId !== null || entry.vaultId === home)) ?? []
    // Sorting in place is fine here, because filter has made a new array; the query's own data
    // keeps its order.
    return own.sort((a, b) => b.connectedAt - a.connectedAt)
  }, [data, home, isOwn])
  const context = useHostContext()
  const nameOf = useHostNames()
  // The search texts are built apart from the filtering, so typing in the search field does not
  // build them again. They depend on the entries, the hosts and the host context.
  const indexed = useMemo(
    () =>
      entries.map((entry) => {
        // A host that is gone gives undefined. Its entry can still be found by the label and
        // protocol that were stored with it.
        const host = findIn(entry.vaultId, hosts, entry.hostId)
        const texts = [entry.label, entry.protocol, ...(host ? [host.label, ...hostKeywords(host, context)] : [])]
        return { entry, text: searchable(texts.join('\n')) }
      }),
    [entries, hosts, context],
  )
  const found = filterTexts(indexed, search).map(({ entry }) => entry)

  // A failed reload does not hide entries that are already there; the failure takes over the
  // screen only when there is no data at all.
  if (error && !data) return <LoadFailure error={error} onRetry={refetch} />
  return (
    <VirtualList
      role="list"
      aria-label={t('history.title')}
      items={found}
      estimateSize={ROW_PX}
      inset={12}
      loading={isPending}
      className="flex-1 px-4"
      empty={
        <EmptyState
          icon={<HistoryIcon />}
          title={entries.length === 0 ? t('history.empty') : t('history.noMatch', { query: search.trim() })}
        />
      }
      renderItem={(entry) => {
        // The host is looked up by the entry's vault as well as its id, in the same way as for the
        // search text.
        const host = findIn(entry.vaultId, hosts, entry.hostId)
        const name = nameOf({ id: entry.hostId, label: entry.label })
        return <HistoryRow entry={entry} name={name} host={host} target={host && context.targetOf(host)} />
      }}
    />
  )
}

interface HistoryRowProps {
  entry: ConnectionHistory
  name: string
  host: Host | undefined
  /** Where "Connect" leads. */
  target: string | undefined
}

/**
 * Target is worked out by the list and passed as a string, so memo can compare it by value and
 * skip rows whose props are unchanged.
 */
const HistoryRow = memo(function HistoryRow({ entry, name, host, target }: HistoryRowProps) {
  const { t } = useTranslation('sessions')
  const { hostId, protocol, connectedAt } = entry
  // The button and a double click share this function. When it is undefined, the button is
  // disabled and a double click does nothing.
  const connect = connectorOf(entry, host)
  return (
    <div role="listitem" className="pb-1" onDoubleClick={connect}>
      <ListRow
        density="dense"
        leading={host ? <HostGlyph host={host} /> : <GlyphTile tone="neutral" glyph={<PromptIcon />} />}
        title={name}
        badge={<Badge tone="neutral">{t(`protocol.${protocol}`)}</Badge>}
        subtitle={[formatDate(connectedAt, DATE_AND_TIME), target, !hostId && t('history.quick')]
          .filter(Boolean)
          .join(' · ')}
        trailing={
          <Button size="sm" disabled={!connect} onClick={connect}>
            {t('history.connect')}
          </Button>
        }
      />
    </div>
  )
})

/** Undefined for an entry whose host was deleted. */
function connectorOf(
  { hostId, protocol, ...entry }: ConnectionHistory,
  host: Host | undefined,
): (() => void) | undefined {
  // SFTP must be handled before the general host case below, which would open a terminal instead.
  if (host && protocol === 'sftp') return () => void openSftpForHost(host)
  if (host) return () => void (protocol === 'telnet' ? openTelnet(host) : openHosts([host]))
  // An entry that has a hostId but no host ends here with undefined. Without a hostId, the routed
  // target is preferred, and the plain quick one is used when there is none.
  const quick = hostId ? undefined : (entry.routed ?? entry.quick)
  // Anything but telnet is opened as ssh, so a quick entry whose protocol is 'sftp' also opens as
  // an ssh session.
  return (
    quick && (() => void tabs.openSession({ target: { quick }, protocol: protocol === 'telnet' ? protocol : 'ssh' }))
  )
}
