/*
 * Draws a small dot when the tab has unsaved changes and nothing otherwise; the translated label
 * serves as both its accessible name and its tooltip.
 */
import { useTranslation } from 'react-i18next'
import type { Tab } from '../../workspace/tabs-store.ts'
import { useUnsavedChanges } from '../../workspace/templates.ts'

/** Shown while the tab differs from its saved workspace. */
export function UnsavedMark({ tab }: { tab: Tab }) {
  const { t } = useTranslation('terminal')
  const label = t('tabs.unsaved')
  return (
    useUnsavedChanges(tab) && (
      <span role="img" aria-label={label} title={label} className="size-1.5 shrink-0 rounded-full bg-primary" />
    )
  )
}
