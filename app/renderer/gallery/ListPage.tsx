import { useEffect, useMemo, useRef, useState } from 'react'
import { Button } from '../kit/controls/Button.tsx'
import { Badge } from '../kit/display/Badge.tsx'
import { DetailActions } from '../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../kit/screens/DetailFrame.tsx'
import { DetailPlaceholder } from '../kit/screens/DetailPlaceholder.tsx'
import { DetailTitle } from '../kit/screens/DetailTitle.tsx'
import { DetailSection } from '../kit/screens/DetailSection.tsx'
import { EmptyState } from '../kit/display/EmptyState.tsx'
import { Fact } from '../kit/display/Fact.tsx'
import { hostTarget } from '../format/host-display.ts'
import { HostGlyph } from '../kit/display/HostGlyph.tsx'
import { PlusIcon } from '../kit/icons.tsx'
import { useListScreenKeys } from '../kit/screens/list-screen-keys.ts'
import { ListRow } from '../kit/screens/ListRow.tsx'
import { MasterDetail } from '../kit/screens/MasterDetail.tsx'
import { ScreenHeader } from '../kit/screens/ScreenHeader.tsx'
import { SelectionBar } from '../kit/screens/SelectionBar.tsx'
import { SearchField } from '../kit/controls/SearchField.tsx'
import { UsageList } from '../kit/display/UsageList.tsx'
import { VirtualList, type VirtualListHandle } from '../kit/screens/VirtualList.tsx'
import { useListNav } from '../kit/screens/selection.ts'
import { HOSTS, MENU, say } from './samples.ts'

const idOf = ({ id }: { id: string }) => id

/** Put together the way that every list screen is. */
export function ListPage() {
  const search = useRef<HTMLInputElement>(null)
  const list = useRef<VirtualListHandle>(null)
  const [query, setQuery] = useState('')
  const [isShowingDetail, showDetail] = useState(false)
  const hosts = useMemo(() => HOSTS.filter(({ label }) => label.includes(query)), [query])
  const order = useMemo(() => hosts.map(idOf), [hosts])
  const nav = useListNav(order)
  const shown = nav.selectedIds.length === 1 ? hosts.find(({ id }) => nav.isSelected(id)) : undefined

  useListScreenKeys({
    nav,
    listAttr: 'sample-list',
    rowDomId: (id) => id,
    openDetail: () => showDetail(true),
    deleteSelected: say('Delete'),
    focusSearch: () => search.current?.select(),
    editCurrent: () => false,
  })
  useEffect(() => {
    if (nav.cursor) list.current?.scrollToIndex(order.indexOf(nav.cursor))
  }, [nav.cursor, order])

  const rows = (
    <VirtualList
      ref={list}
      role="listbox"
      aria-label="Hosts"
      aria-multiselectable
      aria-activedescendant={nav.cursor ?? undefined}
      data-sample-list
      tabIndex={0}
      className="px-4"
      inset={8}
      items={hosts}
      estimateSize={50}
      getKey={idOf}
      empty={<EmptyState title="No matches" />}
      renderItem={(host) => (
        <div className="py-0.5">
          <ListRow
            density="dense"
            title={host.label}
            subtitle={hostTarget(host)}
            monoSubtitle
            leading={<HostGlyph host={host} />}
            menu={MENU}
            selected={nav.isSelected(host.id)}
            current={nav.cursor === host.id}
            rowProps={{
              id: host.id,
              role: 'option',
              'aria-selected': nav.isSelected(host.id),
              onClick: (event) => nav.click(host.id, { range: event.shiftKey, toggle: event.ctrlKey || event.metaKey }),
              onContextMenu: () => nav.rightClick(host.id),
            }}
          />
        </div>
      )}
    />
  )
  const detail = shown && (
    <DetailFrame label={shown.label} onBack={() => showDetail(false)}>
      <div className="flex items-center gap-3">
        <HostGlyph host={shown} size="lg" />
        <DetailTitle title={shown.label} badges={<Badge tone="neutral">ssh</Badge>} />
      </div>
      <DetailActions
        primaryId="connect"
        actions={[
          { id: 'connect', label: 'Connect', onSelect: say('Connect') },
          { id: 'delete', label: 'Delete', danger: true, onSelect: say('Delete') },
        ]}
      />
      <dl className="grid grid-cols-2 gap-4">
        <Fact label="Address">{shown.address}</Fact>
        <Fact label="Username">{shown.config.username}</Fact>
      </dl>
      <DetailSection title="Used by">
        <UsageList
          links={['Database tunnel', 'Metrics']}
          label={String}
          onOpen={(name) => say(name)()}
          empty="Nothing"
        />
      </DetailSection>
    </DetailFrame>
  )
  return (
    <div className="flex h-full flex-col rounded-lg border">
      <ScreenHeader
        title="Hosts"
        subtitle={`${hosts.length} hosts`}
        toolbar={<SearchField ref={search} value={query} onChange={setQuery} className="w-72" />}
        actions={
          <Button variant="primary">
            <PlusIcon />
            New host
          </Button>
        }
      />
      {nav.selectedIds.length > 1 && (
        <SelectionBar
          label="Selection"
          count={`${nav.selectedIds.length} selected`}
          clearLabel="Clear selection"
          onClear={nav.clear}
        />
      )}
      <MasterDetail
        list={rows}
        detail={detail ?? <DetailPlaceholder tab="keys" count={nav.selectedIds.length} />}
        showingDetail={isShowingDetail && shown !== undefined}
        empty={hosts.length === 0}
      />
    </div>
  )
}
