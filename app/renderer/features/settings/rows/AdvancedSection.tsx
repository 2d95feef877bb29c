/*
 * Groups a category's advanced rows in a disclosure whose open state follows the jump key from the
 * page context.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Disclosure } from '../../../kit/controls/Disclosure.tsx'
import { SettingsGroup } from '../../../kit/forms/SettingsGroup.tsx'
import { useSettingsPage } from '../context.ts'
import { ADVANCED_KEYS } from '../tables.ts'

/** Collapsed at first, unless the search has led to one of its rows. */
export function AdvancedSection({ category, children }: { category: keyof typeof ADVANCED_KEYS; children: ReactNode }) {
  const { t } = useTranslation('settings')
  const { jumpKey } = useSettingsPage()
  const wanted = ADVANCED_KEYS[category].find((key) => key === jumpKey)
  // The found key is also the React key, so a jump to an advanced row mounts the disclosure anew
  // and `defaultOpen` counts again.
  return (
    <Disclosure key={wanted} title={t('advanced')} defaultOpen={wanted !== undefined}>
      <div className="-ml-5">
        <SettingsGroup>{children}</SettingsGroup>
      </div>
    </Disclosure>
  )
}
