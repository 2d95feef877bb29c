/*
 * Lets a person choose the accent colour of the app: that of the theme, a preset, or one of their
 * own. The theme colour and the presets are saved on the click, while the custom swatch only opens
 * a picker whose colour stays local until it is applied. A stored null means that the accent
 * follows the theme.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { ACCENT_PRESETS, appPalette } from '#core-model/appearance/appearance'
import { Button } from '../../../../kit/controls/Button.tsx'
import { PaletteIcon } from '../../../../kit/icons.tsx'
import { choiceRowClass } from '../../../../kit/styles.ts'
import { useSetting } from '../../../../state/settings.ts'
import { useAppScheme } from '../../../../theme/theme.ts'
import { ColorPicker } from '../../colour/ColorPicker.tsx'
import { ColorSwatches, type Swatch } from '../../colour/ColorSwatches.tsx'
import { Row } from '../../rows/Row.tsx'
import { useSettingRow } from '../../rows/SettingRows.tsx'

export function AccentRow() {
  const { t } = useTranslation(['settings', 'common'])
  const { row, value: accent, save } = useSettingRow('appAccent')
  const themeId = useSetting('appThemeName')
  const scheme = useAppScheme()
  // Undefined means the picker is closed. A string means it is open, with that colour as the
  // unsaved draft.
  const [picked, setPicked] = useState<string>()

  // Computed without the accent, so the theme swatch keeps showing the theme's own colour while
  // another accent is in force. The next line includes the accent.
  const themeColor = appPalette(themeId, scheme).primary
  const { primary, onPrimary } = appPalette(themeId, scheme, accent)
  // Compares exact strings, so letter case counts; a picked colour is therefore put in lower case
  // before it is saved. Undefined for null and for a custom colour.
  const preset = ACCENT_PRESETS.find((color) => color === accent)
  // These ids must match `selectedId` below: null selects `theme`, a preset selects its own colour
  // string, and any other accent selects `custom`.
  const swatches: Swatch[] = [
    { id: 'theme', color: themeColor, label: t('appearance.appAccentTheme') },
    ...ACCENT_PRESETS.map((color) => ({ id: color, color, label: t('appearance.appAccentPreset', { value: color }) })),
    {
      id: 'custom',
      color: accent && !preset ? accent : primary,
      label: t('appearance.appAccentCustom'),
      icon: (
        <span style={{ color: onPrimary }}>
          <PaletteIcon className="size-3" />
        </span>
      ),
    },
  ]

  function choose({ id, color }: Swatch) {
    // The picker starts from the accent in use, or from the theme's colour if there is none, and
    // saves nothing yet.
    if (id === 'custom') setPicked(accent ?? themeColor)
    else apply(id === 'theme' ? null : color)
  }

  function apply(color: string | null) {
    // Closes the picker as well, so choosing a preset while it is open drops the draft.
    setPicked(undefined)
    void save(color)
  }

  return (
    <Row {...row} className={choiceRowClass}>
      <div className="flex flex-wrap items-center gap-2 @max-lg/settings:flex-row-reverse">
        {accent && <span className="font-mono text-sm text-muted select-text">{accent}</span>}
        <ColorSwatches
          label={row.label}
          options={swatches}
          selectedId={accent ? (preset ?? 'custom') : 'theme'}
          onChange={choose}
        />
      </div>
      {picked !== undefined && (
        <div className="w-full py-1">
          <div className="flex max-w-72 flex-col gap-3 @lg/settings:ml-auto">
            <ColorPicker label={t('appearance.appAccentCustom')} value={picked} onChange={setPicked} />
            <div className="flex justify-end gap-2">
              <Button onClick={() => setPicked(undefined)}>{t('common:actions.cancel')}</Button>
              <Button variant="primary" onClick={() => apply(picked.toLowerCase())}>
                {t('appearance.appAccentApply')}
              </Button>
            </div>
          </div>
        </div>
      )}
    </Row>
  )
}
