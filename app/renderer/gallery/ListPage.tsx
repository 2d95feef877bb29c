/*
 * A complete list screen on sample data, with search, selection, deletion and a detail pane. The
 * hosts live in local state and go through useRecordList, whose result is shared by the header,
 * the search field and the list. Deleting changes that state, and the new array flows back through
 * the same path.
 */
import { useMemo, useState } from 'react'
import { Button } from '../kit/controls/Button.tsx'
import { Badge } from '../kit/display/Badge.tsx'
import { EmptyState } from '../kit/display/EmptyState.tsx'
import { Fact } from '../kit/display/Fact.tsx'
import { HostGlyph } from '../kit/display/HostGlyph.tsx'
import { UsageList } from '../kit/display/UsageList.tsx'
import { PlusIcon } from '../kit/icons.tsx'
import { DetailActions } from '../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../kit/screens/DetailFrame.tsx'
import { DetailPlaceholder } from '../kit/screens/DetailPlaceholder.tsx'
import { DetailSection } from '../kit/screens/DetailSection.tsx'
import { DetailTitle } from '../kit/screens/DetailTitle.tsx'
import { ListRow } from '../kit/screens/ListRow.tsx'
import { ListSearch } from '../kit/screens/ListSearch.tsx'
import { useRecordList } from '../kit/screens/record-list.ts'
import { RecordList } from '../kit/screens/RecordList.tsx'
import { ScreenHeader } from '../kit/screens/ScreenHeader.tsx'
import { HOSTS, MENU, say } from './samples.ts'

/**
 * Has the shape of a query that has finished without an error, so the list shows its rows at once.
 */
const LOADED = { isPending: false, error: null, refetch: say('Try again') }

/** Built like every list screen. */
export function ListPage() {
  // Starts from the shared samples but never changes them: deleting stores a new array, so a fresh
  // mount shows all hosts again.
  const [hosts, setHosts] = useState(HOSTS)
  // The memo hands over the same array until hosts changes; without it each render would pass a
  // new one that looks like new data. Each entry keeps the host object itself, next to its label
  // as text.
  const list = useRecordList(useMemo(() => hosts.map((row) => ({ row, text: row.label })), [hosts]))
  const count = list.selected.length
  // In renderRow the list's own props are spread first, so the ones written after them win. In the
  // usage list, say(name) merely builds a handler, and the second pair of parentheses runs it.
  // String serves as the label function because the links are already plain text.
  return (
    <div className="flex h-full flex-col rounded-lg border">
      <ScreenHeader
        title="Hosts"
        subtitle={`${list.rows.length} hosts`}
        toolbar={<ListSearch list={list} label="Search hosts" placeholder="Search…" results={`${list.rows.length}`} />}
        actions={
          <Button variant="primary">
            <PlusIcon />
            New host
          </Button>
        }
      />
      <RecordList
        list={list}
        name="sample"
        label="Hosts"
        source={LOADED}
        rowHeight={48}
        renderRow={(host, row) => (
          <ListRow
            {...row}
            density="dense"
            title={host.label}
            subtitle={host.address}
            monoSubtitle
            leading={<HostGlyph host={host} />}
          />
        )}
        menuOf={() => MENU}
        canDelete={() => true}
        onDelete={(rows) => {
          // includes compares by identity, which works as long as the rows are the very objects
          // held in hosts. Copying them on the way into the list would make this remove nothing.
          setHosts(hosts.filter((host) => !rows.includes(host)))
          // Otherwise the selection could go on counting hosts that are gone.
          list.deselect()
        }}
        selectionTexts={{
          bar: 'Selection',
          count: `${count} selected`,
          clear: 'Clear selection',
          delete: 'Delete',
          menuDelete: `Delete ${count} hosts`,
        }}
        empty={<EmptyState title="No hosts yet" />}
        noResults={{ title: 'No matches', clear: 'Clear search' }}
        detail={(host, onBack) => (
          <DetailFrame label={host.label} onBack={onBack}>
            <div className="flex items-center gap-3">
              <HostGlyph host={host} size="lg" />
              <DetailTitle title={host.label} badges={<Badge tone="neutral">ssh</Badge>} />
            </div>
            <DetailActions
              primaryId="connect"
              actions={[
                { id: 'connect', label: 'Connect', onSelect: say('Connect') },
                { id: 'delete', label: 'Delete', danger: true, onSelect: say('Delete') },
              ]}
            />
            <dl className="grid grid-cols-2 gap-4">
              <Fact label="Address">{host.address}</Fact>
              <Fact label="Username">{host.config.username}</Fact>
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
        )}
        placeholder={<DetailPlaceholder tab="keys" count={count} />}
      />
    </div>
  )
}
