import { create } from 'zustand'
import type { InvokeAnswer } from '#contract/ipc/invoke'

export type Suggestion = InvokeAnswer<'autocomplete.suggest'>['items'][number]

interface Suggestions {
  paneId: string
  /** The typed line, as the terminal shows it. */
  query: string
  items: Suggestion[]
  /** The selected item; -1 for none. */
  index: number
  /** Where the word to complete starts in the query. */
  tokenStart: number
  /** The text that continues the query. */
  ghost: string | null
}

/** Only one pane at a time shows suggestions. */
export const useSuggestions = create<{ shown: Suggestions | null }>(() => ({ shown: null }))
const { getState, setState } = useSuggestions

export function suggestionsOf(paneId: string): Suggestions | null {
  const { shown } = getState()
  return shown?.paneId === paneId ? shown : null
}

/** Whole lines, which Tab never puts in place of a word unless the person has selected them. */
const LINES: readonly Suggestion['kind'][] = ['history', 'snippet', 'ai']

/** The item that Tab accepts. Without one, the shell gets the key. */
export function itemForTab(
  { items, index }: { items: readonly Suggestion[]; index: number },
  tab: 'suggestions' | 'shell',
): Suggestion | undefined {
  if (index >= 0) return items[index]
  return tab === 'suggestions' ? items.find(({ kind }) => !LINES.includes(kind)) : undefined
}

export const show = (shown: Suggestions): void => setState({ shown })

export function change(paneId: string, patch: Partial<Suggestions>): void {
  const shown = suggestionsOf(paneId)
  if (shown) setState({ shown: { ...shown, ...patch } })
}

export function close(paneId: string): void {
  if (suggestionsOf(paneId)) setState({ shown: null })
}
