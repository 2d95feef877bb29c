import { useEffect } from 'react'
import { create } from 'zustand'

/** What a screen can be asked to do when it is shown. */
export interface Intents {
  hosts: { newHost?: boolean; select?: string; edit?: boolean; group?: string }
  importExport: { kind: string }
  keychain: {
    tab?: 'keys' | 'identities' | 'certificates' | 'hardware'
    select?: string
    /** Opens the form of the selected identity. */
    edit?: boolean
    action?: 'import' | 'generate'
  }
  snippets: { select: string }
  /** Without a sub-page, the account's main page. */
  account: { sub?: string }
  /** The setting to go to, on the page that is shown. */
  settings: { key: string }
}

export const useIntents = create<{ pending: Partial<Intents> }>(() => ({ pending: {} }))

/** Replaces an earlier request to the screen. */
export function requestIntent<Screen extends keyof Intents>(screen: Screen, intent: Intents[Screen] | undefined): void {
  useIntents.setState(({ pending }) => ({ pending: { ...pending, [screen]: intent } }))
}

/** If a screen cannot act yet it returns false, and gets the intent again after its next render. */
export function useScreenIntent<Screen extends keyof Intents>(
  screen: Screen,
  handle: (intent: Intents[Screen]) => boolean | void,
): void {
  useIntents(({ pending }) => pending[screen])
  useEffect(() => {
    const waiting = () => useIntents.getState().pending[screen]
    const intent = waiting()
    if (intent && handle(intent) !== false && waiting() === intent) requestIntent(screen, undefined)
  })
}
