/*
 * Fills the detail pane for a selection of several hosts: their count, the actions they share, a
 * picker that starts a snippet on them, and a list of names and targets. The hosts are taken from
 * the sorted library and narrowed to the selected ids, and the snippet dialog gets its host ids
 * from that same narrowed list. The list is virtual, so a large selection does not render a row
 * for each host at once.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { byName } from '../../../format/collate.ts'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { HostGlyph } from '../../../kit/display/HostGlyph.tsx'
import { SnippetsIcon } from '../../../kit/icons.tsx'
import { DetailActions } from '../../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../../kit/screens/DetailFrame.tsx'
import { DetailTitle } from '../../../kit/screens/DetailTitle.tsx'
import { VirtualList } from '../../../kit/screens/VirtualList.tsx'
import { useSnippetsList } from '../../../state/entities.ts'
import { hostName } from '../../../state/host-names.ts'
import { isCommand } from '../../../workspace/snippets/sending.ts'
import { hostsWithIds } from '../model/entries.ts'
import { inOrder } from '../model/sorting.ts'
import { openDialog } from '../screen/actions.ts'
import { severalEntries } from '../screen/menus.ts'
import type { Screen } from '../screen/screen.ts'

/** Names the selected hosts, and offers what the selection bar does not. */
export function SeveralHosts({ screen }: { screen: Screen }) {
  const { t } = useTranslation(['hosts', 'snippets'])
  const { selected, selection, library, sort, lastUsed } = screen
  // Sorted once for each list, and not at every change of the selection, which may hold thousands of hosts.
  const sorted = inOrder(library.hosts, sort, lastUsed)
  // Recomputed when the `selection` object is replaced; changing `ids` inside the same object
  // would leave the list stale. The memo also relies on `inOrder` returning the same array while
  // its inputs stay the same.
  const hosts = useMemo(() => hostsWithIds(sorted, selection.ids), [sorted, selection])
  // Undefined until the snippets have loaded. The picker is disabled then too, but the text about
  // having none waits for a real answer.
  const { data } = useSnippetsList()
  // `filter` makes a new array, so the in-place `sort` leaves the cached query data untouched.
  const snippets = useMemo(() => (data ?? []).filter(isCommand).sort(byName), [data])

  // The picker's value is held at undefined, so it acts as a menu: a choice opens the dialog and
  // is not kept as a selection.
  function run(snippetId: string): void {
    // The picker hands back only an id. If that snippet has gone from the list meanwhile, nothing
    // opens.
    const snippet = snippets.find(({ id }) => id === snippetId)
    const hostIds = hosts.map(({ id }) => id)
    if (snippet) openDialog(screen, { kind: 'runSnippet', inputs: { snippet, hostIds } })
  }

  return (
    <DetailFrame label={t('detail.label')} onBack={() => screen.set({ isDetailOpen: false })}>
      <DetailTitle title={t('detail.multi', { count: selected.length })}>
        <HelpText>{t('detail.multiHint')}</HelpText>
      </DetailTitle>
      <DetailActions actions={severalEntries(screen, selected)} />
      <Combobox
        aria-label={t('detail.runSnippet')}
        icon={<SnippetsIcon className="text-muted" />}
        placeholder={t('detail.runSnippet')}
        className="shrink-0"
        disabled={snippets.length === 0}
        value={undefined}
        options={snippets.map(({ id, name }) => ({ value: id, label: name }))}
        onValueChange={run}
      />
      {data && snippets.length === 0 && <HelpText>{t('snippets:empty.description')}</HelpText>}
      <VirtualList
        role="list"
        aria-label={t('fleet.hosts')}
        className="min-h-32"
        items={hosts}
        estimateSize={44}
        renderItem={(host) => (
          <div role="listitem" className="flex h-11 items-center gap-2.5">
            <HostGlyph host={host} size="sm" />
            <span className="flex min-w-0 flex-col">
              <span className="truncate font-semibold">{hostName(host)}</span>
              <span className="truncate font-mono text-sm text-muted">{library.targetOf(host)}</span>
            </span>
          </div>
        )}
      />
    </DetailFrame>
  )
}
