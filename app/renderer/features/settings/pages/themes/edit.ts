import { useUnsaved } from '../../../../kit/unsaved.ts'
import { useKept } from '../../../../state/kept.ts'
import { type ThemeEdit, differs } from './draft.ts'

/** The theme in the editor outlives a look at another page. */
export const useThemeEdit = () => useKept<ThemeEdit | undefined>('settings', 'theme', undefined)

/** Mounted with the window, because the changes would be lost with it, whichever page is shown. */
export function ThemeEditGuard(): null {
  const [edit] = useThemeEdit()
  useUnsaved(edit !== undefined && differs(edit.draft, edit.initial))
  return null
}
