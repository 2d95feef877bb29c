import type { TFunction } from 'i18next'
import { type Found, indexTexts, search } from '#core-model/text/search'
import { otherNames } from '../../../i18n/other-names.ts'
import { type CategoryId, CATEGORY_IDS } from '../categories.ts'
import { DEVICE_ROWS, SETTINGS_PAGES } from '../tables.ts'

export interface SearchHit {
  category: CategoryId
  /** Undefined for the category itself. */
  key?: string
  label: string
  categoryTitle: string
}

/**
 * Best match first. A setting's key is searched, too, so that English words work in every language. What only the help
 * mentions comes last. Whoever searches at each letter keeps the function, which has read all texts.
 */
export function settingsSearch(
  t: TFunction<'settings'>,
  platform: string,
  helpOf?: (settingKey: string) => string | undefined,
): (query: string) => Found<SearchHit> {
  const all = CATEGORY_IDS.flatMap((category): SearchHit[] => {
    const categoryTitle = t(`categories.${category}`)
    const rows = Object.entries({ ...SETTINGS_PAGES[category], ...DEVICE_ROWS[category] })
    return [
      { category, categoryTitle, label: categoryTitle },
      ...rows.map(([key, labelKey]) => ({ category, categoryTitle, key, label: t(labelKey) })),
    ]
  }).filter(({ key }) => key !== 'optionAsMeta' || platform === 'darwin')
  const names = ({ label, categoryTitle, key, category }: SearchHit) => [
    label,
    ...(key ? [...otherNames('settings', key), categoryTitle, key] : otherNames('pages', category)),
  ]
  const index = indexTexts(all, names)
  const withHelp = helpOf && indexTexts(all, (hit) => [...names(hit), hit.key && helpOf(hit.key)])
  return (query) => {
    if (query.trim() === '') return { items: [], closeness: 0, score: 0 }
    const found = search(query, all, index)
    if (!withHelp) return found
    const mentioned = search(query, all, withHelp)
    return found.items.length === 0
      ? mentioned
      : { ...found, items: [...new Set([...found.items, ...mentioned.items])] }
  }
}
