import { useState } from 'react'
import { policyErrorText } from '../../../format/policy-error.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { currentSettings, patchSettings } from '../../../state/settings.ts'
import { without } from '../../../state/without.ts'
import type { SettingsPage } from '../context.ts'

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
      const description = policyErrorText(error)
      setErrors((errors) => ({ ...errors, [key]: description }))
      toast({ title: i18n.t('settings:saveFailed'), description, variant: 'error' })
      return false
    }
  }
  return { set: (key, change) => (last = last.then(() => save(key, change))), settled: () => last }
}
