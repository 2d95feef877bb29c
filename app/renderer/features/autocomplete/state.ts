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
  /** The line after Tab, if no item is selected. Null if the shell has to complete the word. */
  afterTab: string | null
  hasViKeys: boolean
}

/** Only one pane at a time shows suggestions. */
export const useSuggestions = create<{ shown: Suggestions | null }>(() => ({ shown: null }))
const { getState, setState } = useSuggestions

export function suggestionsOf(paneId: string): Suggestions | null {
  const { shown } = getState()
  return shown?.paneId === paneId ? shown : null
}

export const show = (shown: Suggestions): void => setState({ shown })

export function change(paneId: string, patch: Partial<Suggestions>): void {
  const shown = suggestionsOf(paneId)
  if (shown) setState({ shown: { ...shown, ...patch } })
}

export function close(paneId: string): void {
  if (suggestionsOf(paneId)) setState({ shown: null })
}
