import { useState } from 'react'
import { type FormMode, resolveFormMode } from '../../validation/forms.ts'
import { currentSettings } from '../../state/settings.ts'

/** The initial mode of an editor. An open editor does not follow the setting. */
export function useDefaultFormMode(): FormMode {
  const [mode] = useState(() => resolveFormMode(currentSettings()['forms.defaultMode'], 'desktop'))
  return mode
}
