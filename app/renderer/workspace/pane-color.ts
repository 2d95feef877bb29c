import { type TabColorName, tabColorName } from '#core-model/appearance/appearance'
import { effectiveTabColor } from '#core-model/hosts/tab-color'
import { useResolvedHost } from '../state/queries.ts'
import { type Pane, hostIdOf } from './panes.ts'
import type { Tab } from './tabs-store.ts'

/** The tab's own colour, or else that of the pane's host. Fetches only that host and not the whole library. */
export function usePaneColor(tab: Pick<Tab, 'color'> | undefined, pane: Pane | undefined): TabColorName | null {
  const { data: host } = useResolvedHost(pane ? hostIdOf(pane) : null)
  return effectiveTabColor(tab?.color, tabColorName(host?.tabColor.value))
}
