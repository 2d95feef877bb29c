import type { TFunction } from 'i18next'
import { type CategoryId, CATEGORY_IDS } from '../categories.ts'
import { DEVICE_ROWS, SETTINGS_PAGES } from '../tables.ts'

export interface SearchHit {
  category: CategoryId
  /** Undefined for the category itself. */
  key?: string
  label: string
  categoryTitle: string
}

/** In the order of the pages. A setting's key is searched, too, so that English words work in every language. */
export function searchSettings(t: TFunction<'settings'>, query: string, platform: string): SearchHit[] {
  const words = norm(query).split(/\s+/).filter(Boolean)
  if (words.length === 0) return []
  return CATEGORY_IDS.flatMap((category): SearchHit[] => {
    const categoryTitle = t(`categories.${category}`)
    const rows = Object.entries({ ...SETTINGS_PAGES[category], ...DEVICE_ROWS[category] })
    return [
      { category, categoryTitle, label: categoryTitle },
      ...rows.map(([key, labelKey]) => ({ category, categoryTitle, key, label: t(labelKey) })),
    ]
  }).filter(({ label, categoryTitle, key = '' }) => {
    if (key === 'optionAsMeta' && platform !== 'darwin') return false
    const text = norm(`${label} ${categoryTitle} ${key}`)
    return words.every((word) => text.includes(word))
  })
}

const norm = (text: string): string =>
  text
    .toLowerCase()
    // Swiss keyboards have no ß.
    .replaceAll('ß', 'ss')
    .normalize('NFKD')
    .replaceAll(/[\u0300-\u036F]/g, '')
