/*
 * Draws one gallery page with the kit's rows: cards, flat rows in a virtual list, a table, and the
 * loading states of the first two. Cards and flat rows share one chosen index, so a click in
 * either section moves the selection in both. The data comes from the samples: three hosts as
 * cards, five in the table, and the whole of HOSTS in the flat list.
 */
import { useState } from 'react'
import { HostGlyph } from '../kit/display/HostGlyph.tsx'
import { FormSection } from '../kit/forms/FormSection.tsx'
import { FLAT_ROW_HEIGHT, FlatRow } from '../kit/screens/FlatRow.tsx'
import { ListRow } from '../kit/screens/ListRow.tsx'
import { ListSkeleton } from '../kit/screens/ListSkeleton.tsx'
import { Table } from '../kit/screens/Table.tsx'
import { VirtualList } from '../kit/screens/VirtualList.tsx'
import { HOSTS, MENU } from './samples.ts'
import { Specimens } from './Specimen.tsx'

export function RowsPage() {
  // Holds a position in HOSTS, not a host id. That works for both sections because each counts
  // from the first host. It starts at 1, so the second card and the second flat row are selected
  // at first; choosing row 10 in the flat list leaves no card selected, as the cards have only 0
  // to 2.
  const [chosen, choose] = useState(1)
  // The drop target is fixed at index 4, whatever is chosen.
  return (
    <Specimens>
      <FormSection title="Cards">
        {HOSTS.slice(0, 3).map((host, index) => (
          <ListRow
            key={host.id}
            title={host.label}
            subtitle={host.address}
            monoSubtitle
            leading={<HostGlyph host={host} />}
            menu={MENU}
            selected={index === chosen}
            onSelect={() => choose(index)}
          />
        ))}
      </FormSection>
      <FormSection title="Flat rows">
        <VirtualList
          role="listbox"
          aria-label="Logs"
          tabIndex={0}
          className="h-48"
          items={HOSTS}
          estimateSize={FLAT_ROW_HEIGHT}
          renderItem={(host, index) => (
            <FlatRow
              menu={MENU}
              selected={index === chosen}
              current={index === chosen}
              dropTarget={index === 4}
              rowProps={{ role: 'option', 'aria-selected': index === chosen, onClick: () => choose(index) }}
            >
              <span className="flex-1 truncate">{host.label}.log</span>
              <span className="font-mono text-sm text-muted">{host.address}</span>
            </FlatRow>
          )}
        />
      </FormSection>
      <FormSection title="Table">
        <Table
          label="Inventory"
          columns="grid-cols-2"
          headings={['Host', 'Address']}
          rows={HOSTS.slice(0, 5)}
          renderCells={({ label, address }) => (
            <>
              <span role="cell">{label}</span>
              <span role="cell" className="font-mono text-sm">
                {address}
              </span>
            </>
          )}
        />
      </FormSection>
      <FormSection title="Cards, loading">
        <ListSkeleton rowHeight={54} className="h-48" />
      </FormSection>
      <FormSection title="Flat rows, loading">
        <VirtualList
          role="listbox"
          aria-label="Files"
          className="h-48"
          tabIndex={0}
          loading
          items={[]}
          estimateSize={FLAT_ROW_HEIGHT}
          renderItem={String}
        />
      </FormSection>
    </Specimens>
  )
}
