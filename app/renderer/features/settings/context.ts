import { createContext, use } from 'react'
import type { SettingsView } from '#contract/ipc/views/settings'

/** The app lock's setting is changed through channels of its own. */
export type SavedKey = Exclude<keyof SettingsView, 'security.appLock'>

/** For a list, a map or a step, pass a function: it is applied to the stored value after earlier saves have ended. */
export type Change<Value> = Value | ((stored: Value) => Value)

/** Values are not in here but in `useSetting(key)`, so that a change renders only its own row. */
export interface SettingsPage {
  /** Resolves to whether it was saved. An error has been shown already. */
  set: <Key extends SavedKey>(key: Key, change: Change<SettingsView[Key]>) => Promise<boolean>
  /** Settles after all saves that have started: for a "Test" button that is pressed right after typing. */
  settled: () => Promise<unknown>
  /** The setting that was chosen in the search. */
  jumpKey: string | undefined
}

export const SettingsPageContext = createContext<SettingsPage | null>(null)

export function useSettingsPage(): SettingsPage {
  const page = use(SettingsPageContext)
  if (!page) throw new Error('useSettingsPage outside the Settings screen')
  return page
}
