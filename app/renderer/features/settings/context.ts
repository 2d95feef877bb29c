import { createContext, use, useState } from 'react'
import type { SettingsView } from '#contract/ipc/views/settings'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { i18n } from '../../i18n/i18n.ts'
import { toast } from '../../kit/layers/toast.ts'
import { isAppBlocked, onAppUnblocked } from '../../state/lock.ts'
import { currentSettings, patchSettings } from '../../state/settings.ts'
import { without } from '../../state/without.ts'

/** The app lock's setting is changed through channels of its own. */
export type SavedKey = Exclude<keyof SettingsView, 'security.appLock'>

/** For a list, a map or a step, pass a function: it is applied to the stored value after earlier saves have ended. */
export type Change<Value> = Value | ((stored: Value) => Value)

/** Values are not in here but in `useSetting(key)`, so that a change renders only its own row. */
interface SettingsPage {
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

type Errors = Record<string, string>
type Saver = Omit<SettingsPage, 'jumpKey'>

/** `errors` has the message of each key's last failed save. */
export function useSaving(): { saver: Saver; errors: Errors } {
  const [errors, setErrors] = useState<Errors>({})
  const [saver] = useState(() => createSaver(setErrors))
  return { saver, errors }
}

/** Saves one at a time: two quick changes of a list would otherwise both start from the same old copy. */
function createSaver(setErrors: (change: (errors: Errors) => Errors) => void): Saver {
  let last = Promise.resolve(true)
  const save: Saver['set'] = async (key, change) => {
    try {
      await patchSettings({ [key]: typeof change === 'function' ? change(currentSettings()[key]) : change })
      setErrors((errors) => (key in errors ? without(errors, key) : errors))
      return true
    } catch (error) {
      if (isVelmarchError(error, 'LOCKED') && isAppBlocked()) {
        // The lock closed over a field, which thereby lost the focus.
        await whenUnblocked()
        return save(key, change)
      }
      const description = messageOf(error)
      setErrors((errors) => ({ ...errors, [key]: description }))
      toast({ title: i18n.t('settings:saveFailed'), description, variant: 'error' })
      return false
    }
  }
  return { set: (key, change) => (last = last.then(() => save(key, change))), settled: () => last }
}

function whenUnblocked(): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  return promise.finally(onAppUnblocked(resolve))
}
