/*
 * Renders a static picture of a terminal from a theme and the current settings: sample lines run
 * through the highlighter, then a grid of the theme's palette. The settings are read from the
 * store, so a changed setting redraws the preview. One minimum contrast is passed to both the
 * lines and the palette.
 */
import { useTranslation } from 'react-i18next'
import type { TerminalTheme } from '#core-model/settings/settings-records'
import { useSettings } from '../../state/settings.ts'
import { highlightConfig, minimumContrast } from './config.ts'
import { themePalette, themeSample } from './samples.ts'
import { Segments } from './Segments.tsx'

/** A preview of a terminal with this theme and the current settings. */
export function ThemeSample({ theme, name }: { theme: TerminalTheme; name: string }) {
  const { t } = useTranslation('terminal')
  const settings = useSettings((state) => state.settings)
  const minContrast = minimumContrast(settings)
  const lines = themeSample(theme, {
    highlight: highlightConfig(settings),
    boldIsBright: settings.boldIsBright,
    minContrast,
  })
  const { normal, bright } = themePalette(theme, minContrast)

  // With the role `img`, a screen reader gets the translated label instead of the sample text.
  return (
    <span
      role="img"
      aria-label={t('themes.sample', { name })}
      style={{ backgroundColor: theme.background, color: theme.foreground }}
      className="block rounded-md border p-2 font-mono text-xs font-normal"
    >
      <Segments lines={lines} />
      <span className="mt-1.5 grid grid-cols-8 gap-0.5">
        {[...normal, ...bright].map((backgroundColor, at) => (
          <span key={at} style={{ backgroundColor }} className="h-1.5 rounded-xs" />
        ))}
      </span>
    </span>
  )
}
