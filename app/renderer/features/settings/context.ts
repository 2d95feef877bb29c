import { createContext, use } from 'react'
import type { SettingsView } from '#contract/ipc/views/settings'

/** The lock's record changes through its own channels. */
export type SavedKey = Exclude<keyof SettingsView, 'security.appLock'>

/** A list, a map or a step is given as a function: it is applied to the stored value once earlier saves have ended. */
export type Change<Value> = Value | ((stored: Value) => Value)

/** Values are not here but in `useSetting(key)`, so that a change redraws its own row. */
export interface SettingsPage {
  /** Whether it was saved. A refusal has been shown. */
  set: <Key extends SavedKey>(key: Key, change: Change<SettingsView[Key]>) => Promise<boolean>
  /** Ends when every save begun so far has: for a "Test" that is pressed straight after typing. */
  settled: () => Promise<unknown>
  /** The row that the search has led to. */
  jumpKey: string | undefined
}

export const SettingsPageContext = createContext<SettingsPage | null>(null)

export function useSettingsPage(): SettingsPage {
  const page = use(SettingsPageContext)
  if (!page) throw new Error('useSettingsPage outside the Settings screen')
  return page
}
