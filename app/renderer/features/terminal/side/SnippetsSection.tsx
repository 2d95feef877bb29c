/*
 * Shows the saved snippets in a searchable list and holds the state for running one in all panes.
 * The list is sorted and lower-cased once per load, and typing in the search field only filters
 * it. A row hands its request up through `setRunInAll`, which gives it to the confirmation;
 * closing that clears it again.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { byName } from '../../../format/collate.ts'
import { SearchField } from '../../../kit/controls/SearchField.tsx'
import { VirtualList } from '../../../kit/screens/VirtualList.tsx'
import { useSnippetsList } from '../../../state/entities.ts'
import type { TerminalPane } from '../../../workspace/panes.ts'
import { RunInAllConfirm } from '../../../workspace/snippets/RunInAllConfirm.tsx'
import type { RunInAllRequest } from '../../../workspace/snippets/typing.ts'
import { SnippetItem } from './SnippetItem.tsx'

const ROW_HEIGHT = 76

/** All saved snippets, to use in the pane. */
export function SnippetsSection({ pane }: { pane: TerminalPane | undefined }) {
  const { t } = useTranslation('terminal')
  const { data: snippets, isPending } = useSnippetsList()
  const [query, setQuery] = useState('')
  const [runInAll, setRunInAll] = useState<RunInAllRequest>()
  // `toSorted` copies, so the array from the query stays as it is. The line break between name and
  // script keeps a search from matching across both: "bc" does not find the name "ab" with the
  // script "cd".
  const all = useMemo(
    () =>
      (snippets ?? [])
        .toSorted(byName)
        .map((snippet) => ({ snippet, text: `${snippet.name}\n${snippet.script}`.toLowerCase() })),
    [snippets],
  )
  // Trimmed, so a query of spaces alone matches every snippet.
  const wanted = query.trim().toLowerCase()
  const shown = useMemo(() => all.filter(({ text }) => text.includes(wanted)), [all, wanted])

  return (
    <div className="flex h-full flex-col gap-2">
      <SearchField
        aria-label={t('snippets.search')}
        placeholder={t('snippets.search')}
        className="mx-3"
        value={query}
        onChange={setQuery}
      />
      <VirtualList
        items={shown}
        estimateSize={ROW_HEIGHT}
        // Keyed, so that a row keeps the values typed into it.
        getKey={keyOf}
        className="flex-1 px-1.5"
        empty={!isPending && <p className="px-1.5 text-muted">{t('snippets.empty')}</p>}
        renderItem={({ snippet }) => <SnippetItem snippet={snippet} pane={pane} onRunInAll={setRunInAll} />}
      />
      <RunInAllConfirm run={runInAll} onClose={() => setRunInAll(undefined)} />
    </div>
  )
}

/**
 * Defined outside the component, so the list gets the same function at each render.
 */
const keyOf = ({ snippet }: { snippet: { id: string } }): string => snippet.id
