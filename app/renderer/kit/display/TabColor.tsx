import { useTranslation } from 'react-i18next'
import { TAB_COLOR_VALUES, type TabColorName } from '#core-model/appearance/appearance'

/** The same colours in every theme, so that "the red one" stays red. */
export const tabColorCss = (color: TabColorName): string =>
  `light-dark(${TAB_COLOR_VALUES[color].light}, ${TAB_COLOR_VALUES[color].dark})`

/** A small square beside a title, with the colour's name for people who cannot see it. */
export function TabColorMark({ color }: { color: TabColorName | null }) {
  return color && <Mark color={color} />
}

/** Apart, because most hosts have no colour, and `useTranslation` takes time in each row of a list. */
function Mark({ color }: { color: TabColorName }) {
  const { t } = useTranslation()
  const label = t('tabColor.mark', { name: t(`tabColor.names.${color}`) })
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className="size-2.5 shrink-0 rounded-xs"
      style={{ background: tabColorCss(color) }}
    />
  )
}

/** A coloured bar at the left edge of a positioned container. */
export function TabColorEdge({ color }: { color: TabColorName | null }) {
  return (
    color && (
      <span
        aria-hidden
        className="absolute inset-y-1 left-0 w-0.75 rounded-r-full"
        style={{ background: tabColorCss(color) }}
      />
    )
  )
}
