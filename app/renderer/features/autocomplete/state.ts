import { create } from 'zustand'
import type { InvokeAnswer } from '#contract/ipc/invoke'

export type Suggestion = InvokeAnswer<'autocomplete.suggest'>['items'][number]

export interface Suggestions {
  paneId: string
  /** What the terminal shows of the typed line. */
  query: string
  items: Suggestion[]
  /** The selected one; -1 for none. */
  index: number
  /** Where in the query the word begins that is completed. */
  tokenStart: number
  /** Goes on after the query. */
  ghost: string | null
}

/** One pane at a time shows them. */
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
