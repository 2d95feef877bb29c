import { useTranslation } from 'react-i18next'
import type { TabColorName } from '#core-model/appearance/appearance'

/** The same in every theme, so that "the red one" stays red. Each keeps a contrast of 3 on the grounds of its scheme. */
const FILLS: Record<TabColorName, string> = {
  red: 'bg-[#d92d3a] dark:bg-[#ff6b72]',
  orange: 'bg-[#d1580a] dark:bg-[#ff9a4d]',
  yellow: 'bg-[#a37f00] dark:bg-[#f2d04b]',
  green: 'bg-[#1f8f3f] dark:bg-[#5fd67c]',
  teal: 'bg-[#0a8a94] dark:bg-[#45d3d6]',
  blue: 'bg-[#2a6fe0] dark:bg-[#6aa5ff]',
  purple: 'bg-[#8a4be0] dark:bg-[#b891ff]',
  pink: 'bg-[#d12f8c] dark:bg-[#ff85c4]',
}

/** A small square beside a title, named for those who cannot tell its colour. */
export function TabColorMark({ color }: { color: TabColorName | null }) {
  const { t } = useTranslation()
  if (!color) return null
  const label = t('tabColor.mark', { name: t(`tabColor.names.${color}`) })
  return <span role="img" aria-label={label} title={label} className={`size-2.5 shrink-0 rounded-xs ${FILLS[color]}`} />
}

/** A bar along the left edge of a positioned container. */
export function TabColorEdge({ color }: { color: TabColorName | null }) {
  return color && <span aria-hidden className={`absolute inset-y-1.5 left-0 w-0.75 rounded-r-full ${FILLS[color]}`} />
}
