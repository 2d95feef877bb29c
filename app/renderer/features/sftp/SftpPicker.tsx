/*
 * Lets the user search for and choose the host that a new SFTP tab connects to. Hosts are sorted
 * by name, then filtered and grouped into rows that mix hosts with string headings. The keyboard
 * works on a second list without the headings, so a position in one list is not a position in the
 * other. Enter and a click both end in `choose`, which retargets this pane or hands over to a pane
 * already open for the host.
 */
import { type KeyboardEvent, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { EntityView } from '#contract/ipc/views/entities'
import { type HostContext, searchHosts } from '#core-model/hosts/host-search'
import type { Settings } from '#core-model/settings/settings'
import { navigateTo } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { useHighlight } from '../../kit/controls/highlight.ts'
import { SearchResult } from '../../kit/controls/SearchResult.tsx'
import { SearchField } from '../../kit/controls/SearchField.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { HostGlyph } from '../../kit/display/HostGlyph.tsx'
import { StateDot } from '../../kit/display/StateDot.tsx'
import { ComputerIcon, PlusIcon, SftpIcon } from '../../kit/icons.tsx'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import { VirtualList, type VirtualListHandle } from '../../kit/screens/VirtualList.tsx'
import { screenTitleClass, sectionTitleClass } from '../../kit/styles.ts'
import { useHosts } from '../../state/entities.ts'
import { inNameOrder, useHostNames } from '../../state/host-names.ts'
import { useHostContext } from '../../state/host-resolver.ts'
import { requestIntent } from '../../state/intents.ts'
import { useSettings } from '../../state/settings.ts'
import { openSftpForHost, sftpTitle } from '../../workspace/open-sftp.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { useConnectedPanes } from '../../workspace/status.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'

const ROW_HEIGHT = 50

/** The first screen of a new SFTP tab. The pane then connects to the chosen host. */
export function SftpPicker({ paneId }: { paneId: string }) {
  // Keys without a prefix come from `sftp`, the first namespace; the others need theirs, as in
  // `palette:found`.
  const { t } = useTranslation(['sftp', 'hosts', 'palette'])
  const { hosts, isPending, isSuccess } = useSortedHosts()
  const remembered = useSettings(({ settings }) => settings.lastSftpPaths)
  const panes = useTabsStore((workspace) => workspace.panes)
  const [query, setQuery] = useState('')
  const context = useHostContext()
  const nameOf = useHostNames()
  const rows = useMemo(() => pickerRows(hosts, query, context, remembered), [hosts, query, context, remembered])

  // Drops the headings, so that arrow keys never stop on one and the announced count is of hosts
  // alone.
  const found = useMemo(() => rows.filter((row) => typeof row !== 'string'), [rows])
  const highlight = useHighlight({
    items: found,
    keyOf: ({ id }) => id,
    // Gives -1 for a host that the current search no longer contains.
    indexOf: (key) => found.findIndex(({ id }) => id === key),
  })
  const list = useRef<VirtualListHandle>(null)
  /** Before a key has asked for a host, Enter opens none. */
  const [isAsked, setAsked] = useState(false)
  // Both Enter and the marked row use this value, so nothing looks chosen that Enter would not
  // open.
  const highlighted = isAsked ? highlight.item : undefined

  const connected = useConnectedPanes()
  // The connected ids and the panes come from separate hooks, so an id without a pane is skipped.
  const isConnected = ({ id }: PickerHost) =>
    connected.some((paneId) => panes[paneId] && hostIdOf(panes[paneId]) === id)
  const isOpen = ({ id }: PickerHost) => Object.values(panes).some((pane) => pane.kind === 'sftp' && pane.hostId === id)

  // A host that is already open does not get a second pane: `openSftpForHost` takes over and this
  // picker closes.
  function choose(host: PickerHost): void {
    if (!isOpen(host)) return tabs.retargetSftp(paneId, host.id, sftpTitle(host.label))
    openSftpForHost(host)
    tabs.closePane(paneId)
  }

  const result = highlighted
    ? t('palette:found', { first: `${nameOf(highlighted)}, ${context.targetOf(highlighted)}`, count: found.length })
    : t('palette:empty')

  // Blank text counts as no search: after the field is cleared, or holds only spaces, Enter opens
  // nothing again.
  function search(text: string): void {
    setQuery(text)
    setAsked(text.trim() !== '')
    highlight.reset()
  }

  // The search field keeps the focus throughout, and `preventDefault` stops the arrows from moving
  // its caret.
  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === 'Enter') return highlighted && choose(highlighted)
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    event.preventDefault()
    setAsked(true)
    // The first arrow press goes to the first host, whichever arrow it is; later ones step by 1 or
    // -1. With no hosts found this is undefined.
    const next = found[highlighted ? highlight.step(event.key === 'ArrowDown' ? 1 : -1) : 0]
    // The list counts headings, too. With the rows recent, A, B, hosts, C, host C is at 2 in
    // `found` but at 4 in `rows`.
    if (next) list.current?.scrollToIndex(rows.indexOf(next))
  }

  // Null stands in for the host id here. The button is shared by the screen without hosts and the
  // normal one.
  const localButton = (
    <Button onClick={() => tabs.retargetSftp(paneId, null, t('start.localTitle'))}>
      <ComputerIcon />
      {t('start.local')}
    </Button>
  )

  // The host list is also empty while it loads or if loading fails, so `isSuccess` is needed
  // before saying that there are none.
  if (isSuccess && hosts.length === 0)
    return (
      <EmptyState
        icon={<SftpIcon />}
        title={t('start.noHostsTitle')}
        description={t('start.noHostsDescription')}
        action={
          <>
            <Button variant="primary" onClick={startNewHost}>
              <PlusIcon />
              {t('start.newHost')}
            </Button>
            {localButton}
          </>
        }
      />
    )

  return (
    <div className="mx-auto flex h-full max-w-content flex-col gap-4 px-6 pt-8">
      <div className="flex flex-col gap-1">
        <h1 className={screenTitleClass}>{t('start.title')}</h1>
        <p className="text-muted">{t('start.description')}</p>
      </div>
      <div className="flex gap-2">
        <SearchField
          autoFocus
          aria-label={t('start.search')}
          placeholder={t('start.search')}
          value={query}
          className="flex-1"
          onChange={search}
          onKeyDown={onKeyDown}
        />
        {localButton}
      </div>
      <SearchResult text={isAsked && !isPending ? result : undefined} />
      <VirtualList
        ref={list}
        items={rows}
        estimateSize={ROW_HEIGHT}
        loading={isPending}
        empty={<p className="py-6 text-center text-muted">{t('start.noMatch', { query: query.trim() })}</p>}
        renderItem={(row) =>
          typeof row === 'string' ? (
            <h2 className={`${sectionTitleClass} py-2`}>{t(`start.${row}`)}</h2>
          ) : (
            <div className="pb-1">
              <ListRow
                density="dense"
                leading={<HostGlyph host={row} />}
                title={nameOf(row)}
                subtitle={context.targetOf(row)}
                monoSubtitle
                current={row === highlighted}
                badge={
                  <>
                    {isConnected(row) && <StateDot compact tone="on" label={t('hosts:list.connected')} />}
                    {isOpen(row) && <Badge>{t('start.open')}</Badge>}
                  </>
                }
                onSelect={() => choose(row)}
              />
            </div>
          )
        }
      />
    </div>
  )
}

function useSortedHosts() {
  const { data, isPending, isSuccess } = useHosts()
  const nameOf = useHostNames()
  // The fallback array is made inside the memo, so it stays the same object between renders and
  // `pickerRows` is not run again for nothing.
  const hosts = useMemo(() => inNameOrder(data ?? [], nameOf), [data, nameOf])
  return { hosts, isPending, isSuccess }
}

function startNewHost(): void {
  // The request is placed before the navigation, so it is already waiting when the hosts screen
  // opens.
  requestIntent('hosts', { newHost: true })
  navigateTo('hosts')
}

type PickerHost = EntityView<'host'>

/** A host, or the heading of a group of hosts. */
type PickerRow = PickerHost | 'recent' | 'hosts'

const RECENT_MAX = 5

/**
 * A search gives one group in the order of its results. Without one, hosts with a remembered
 * remote folder come first, in list order and not by time: of 7 such hosts, the first 5 go under
 * "recent" and the other 2 stay under "hosts". No host appears twice.
 */
function pickerRows(
  hosts: PickerHost[],
  query: string,
  context: HostContext,
  remembered: Settings['lastSftpPaths'],
): PickerRow[] {
  const shown = searchHosts(query, hosts, context).items
  if (query.trim() !== '') return section('hosts', shown)
  const recent = shown.filter(({ id }) => remembered[id]?.remote).slice(0, RECENT_MAX)
  const others = shown.filter((host) => !recent.includes(host))
  return [...section('recent', recent), ...section('hosts', others)]
}

/**
 * An empty group gets no heading. If both groups are empty, the rows are too, and the list can
 * show its empty text.
 */
const section = (heading: PickerRow, hosts: PickerHost[]): PickerRow[] => (hosts.length > 0 ? [heading, ...hosts] : [])
