/*
 * Offers the terminal theme twice, as a searchable list and as a grid of samples. Both take their
 * choices from one hook, which puts the theme that follows the app first, and both write the same
 * setting, so a choice in one shows up in the other. Tiles watch their own visibility, because
 * drawing a sample is costly.
 */
import { memo, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Combobox } from '../../../../kit/controls/Combobox.tsx'
import { PickRow } from '../../../../kit/controls/PickRow.tsx'
import { choiceRowClass } from '../../../../kit/styles.ts'
import { useSetting } from '../../../../state/settings.ts'
import { useAppScheme } from '../../../../theme/theme.ts'
import { ThemeSample } from '../../../../workspace/highlight/ThemeSample.tsx'
import { MATCH_APP_THEME_ID, type ThemeChoice, themeById, themeChoices } from '../../../../workspace/themes.ts'
import { useSettingsPage } from '../../context.ts'
import { Row } from '../../rows/Row.tsx'
import { useSettingRow } from '../../rows/SettingRows.tsx'

export function TerminalThemeRow() {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('terminalThemeId')
  const options = useChoices().map(({ id, name }) => ({ value: id, label: name }))
  // The stored id may belong to no choice, such as a custom theme that has been deleted. It is
  // then added as the first option under a label containing the id, so the box can still show what
  // is stored.
  const isKnown = options.some((option) => option.value === value)
  return (
    <Row {...row} className={choiceRowClass}>
      <Combobox
        aria-label={row.label}
        value={value}
        options={isKnown ? options : [{ value, label: t('custom', { value }) }, ...options]}
        onValueChange={(id) => void save(id)}
        className="w-56 max-w-full"
      />
    </Row>
  )
}

export function ThemeTiles() {
  const { t } = useTranslation('settings')
  const selectedId = useSetting('terminalThemeId')
  return (
    <ul
      aria-label={t('appearance.themeTiles')}
      className="grid grid-cols-[repeat(auto-fill,minmax(min(12rem,100%),1fr))] gap-1"
    >
      {useChoices().map((choice) => (
        <Tile key={choice.id} {...choice} isSelected={choice.id === selectedId} />
      ))}
    </ul>
  )
}

/**
 * The choice is spread into separate props, so `memo` compares id, name, theme and selection one
 * by one, and a new wrapper object does not matter. As long as the theme objects stay the same, a
 * new selection changes the props of two tiles at most.
 */
const Tile = memo(function Tile({ id, name, theme, isSelected }: ThemeChoice & { isSelected: boolean }) {
  const { t } = useTranslation('settings')
  const { set } = useSettingsPage()
  // The box around the sample has a fixed height, so tiles keep their size and the grid does not
  // jump as samples come and go.
  const { ref, isInView } = useInView()
  return (
    <li ref={ref}>
      <PickRow
        selected={isSelected}
        selectedLabel={t('appearance.themeSelected')}
        onClick={() => void set('terminalThemeId', id)}
      >
        <span className="truncate pr-5">{name}</span>
        {/* Rendered only when visible: each sample runs the highlighter, and there may be over 200. */}
        <span style={{ backgroundColor: theme.background }} className="grid h-18 grid-cols-1 rounded-md">
          {isInView && <ThemeSample theme={theme} name={name} />}
        </span>
      </PickRow>
    </li>
  )
})

function useChoices(): ThemeChoice[] {
  const { t } = useTranslation('settings')
  // Resolved for the current light or dark scheme, so this choice changes with the app. The custom
  // themes are not needed to find this id, hence the empty list.
  const theme = themeById(MATCH_APP_THEME_ID, [], useAppScheme())
  const matchApp = { id: MATCH_APP_THEME_ID, name: t('appearance.terminalThemeMatchApp'), theme, custom: false }
  return [matchApp, ...themeChoices(useSetting('customThemes'))]
}

function useInView() {
  const ref = useRef<HTMLLIElement>(null)
  const [isInView, setInView] = useState(false)
  useEffect(() => {
    // One callback can deliver several entries for the same element in order of time, so the last
    // one holds the present state. Leaving the view sets false again, which removes the sample.
    const observer = new IntersectionObserver((entries) => setInView(entries.at(-1)!.isIntersecting))
    // The ref is filled by now, since effects run after mounting and the tile renders its list
    // item unconditionally.
    observer.observe(ref.current!)
    // Ends the observation when the tile unmounts, so no state is set on a tile that is gone.
    return () => observer.disconnect()
  }, [])
  return { ref, isInView }
}
