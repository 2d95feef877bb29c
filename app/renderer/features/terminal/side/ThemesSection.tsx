/*
 * Lets the user try and choose a theme for one terminal session. Rows from `rowOf` start a preview
 * on hover or focus, end it on leaving, and commit on click. The commit changes the session's own
 * theme, which comes back through `useSessionAppearance` and marks the selected row. With several
 * panes in the tab, the title names the pane's place, and a button copies its theme to the others.
 */
import type { TFunction } from 'i18next'
import { type KeyboardEvent, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { PickRow } from '../../../kit/controls/PickRow.tsx'
import { sectionTitleClass } from '../../../kit/styles.ts'
import { useSettings } from '../../../state/settings.ts'
import { useAppScheme } from '../../../theme/theme.ts'
import { useHostTheme, useSessionAppearance } from '../../../workspace/appearance.ts'
import { ThemeSample } from '../../../workspace/highlight/ThemeSample.tsx'
import { type Layout, leafIds } from '../../../workspace/layout.ts'
import type { TerminalPane } from '../../../workspace/panes.ts'
import { commitSessionTheme, previewSessionTheme } from '../../../workspace/runtime/look.ts'
import { tabOps } from '../../../workspace/tab-ops.ts'
import type { Tab } from '../../../workspace/tabs-store.ts'
import { themeById, themeChoices } from '../../../workspace/themes.ts'

/**
 * Ordered like the panes in the layout, because `placeOf` picks a side by the pane's index.
 */
const SIDES = { row: ['left', 'right'], column: ['top', 'bottom'] } as const

export function ThemesSection({ tab, pane }: { tab: Tab; pane: TerminalPane | undefined }) {
  const { t } = useTranslation('terminal')
  return pane ? <SessionThemes tab={tab} pane={pane} /> : <p className="px-3 text-muted">{t('themes.noSession')}</p>
}

/** Hovering over a theme previews it in the pane; a click keeps it for this session. */
function SessionThemes({ tab, pane: { paneId, title } }: { tab: Tab; pane: TerminalPane }) {
  const { t } = useTranslation('terminal')
  const { customThemes, terminalThemeId } = useSettings(({ settings }) => settings)
  // Null means that the session has no theme of its own. The default row also has the id null, so
  // it is then the selected one.
  const own = useSessionAppearance(paneId).themeId ?? null
  const hostThemeId = useHostTheme(paneId)
  // The host's theme comes before the app's. This is only for the name in the default row.
  // `useAppScheme` is a hook, so this line must run at every render.
  const fallback = themeById(hostThemeId ?? terminalThemeId, customThemes, useAppScheme())
  const place = placeOf(t, tab.layout, paneId)

  // A preview must not outlast the panel. The pointer may leave no event behind when the window
  // loses focus or the rows disappear, so both cases end it here. If the pane changes, the cleanup
  // still has the old `paneId` and resets that pane.
  useEffect(() => {
    const endPreview = () => previewSessionTheme(paneId)
    addEventListener('blur', endPreview)
    return () => {
      removeEventListener('blur', endPreview)
      endPreview()
    }
  }, [paneId])

  // The handlers of one row; null stands for the default. Calling `previewSessionTheme` without a
  // theme ends the preview, while passing null previews the default, so the two calls are not
  // interchangeable.
  function rowOf(themeId: string | null) {
    const preview = () => previewSessionTheme(paneId, themeId)
    const endPreview = () => previewSessionTheme(paneId)
    return {
      selected: themeId === own,
      selectedLabel: t('themes.selected'),
      hoverHint: t('themes.preview'),
      onPointerEnter: preview,
      onFocus: preview,
      onPointerLeave: endPreview,
      onBlur: endPreview,
      // The row keeps the focus, so without this the keyboard could end a preview only by moving
      // on.
      onKeyDown: ({ key }: KeyboardEvent) => key === 'Escape' && endPreview(),
      onClick: () => commitSessionTheme(paneId, themeId, 'themes panel'),
    }
  }

  // Copies the committed theme and not a previewed one. If the default is selected, the others get
  // null as well.
  function applyToAll(): void {
    for (const other of tabOps.terminalPanesOf(tab.id))
      if (other.paneId !== paneId) commitSessionTheme(other.paneId, own, 'themes panel, all panes')
  }

  return (
    <div className="relative flex h-full flex-col gap-0.5 overflow-y-auto px-1.5 pb-2">
      <div className="flex flex-col items-start gap-1.5 px-2 pb-2">
        <h2 className={`${sectionTitleClass} wrap-anywhere`}>
          {place ? t('themes.titleFor', { title, place }) : t('themes.title')}
        </h2>
        <p className="text-sm text-muted">{t('themes.hint')}</p>
        {place && (
          <Button size="sm" className="mt-1" onClick={applyToAll}>
            {t('themes.applyAll')}
          </Button>
        )}
      </div>
      <PickRow {...rowOf(null)}>
        {t('themes.useDefault')}
        <span className="text-sm font-normal text-muted">
          {t(hostThemeId ? 'themes.defaultHost' : 'themes.defaultApp', { name: fallback.name })}
        </span>
      </PickRow>
      {themeChoices(customThemes).map(({ id, name, theme }) => (
        <PickRow key={id} {...rowOf(id)}>
          <span className="truncate pr-14">{name}</span>
          <ThemeSample theme={theme} name={name} />
        </PickRow>
      ))}
    </div>
  )
}

/** The pane's position among the others; undefined if there is only one. */
function placeOf(t: TFunction<'terminal'>, layout: Layout, paneId: string): string | undefined {
  // A root that is a pane means that there is nothing to tell apart. The caller then also leaves
  // out the button for all panes.
  if (layout.type === 'pane') return undefined
  const paneIds = leafIds(layout)
  const at = paneIds.indexOf(paneId)
  // Sides exist only for exactly two panes: index 1 in a `row` gives "right". With three panes
  // `side` is false, and index 1 is shown as number 2 of 3.
  const side = paneIds.length === 2 && SIDES[layout.direction][at]
  return side ? t(`themes.place.${side}`) : t('themes.place.nth', { n: at + 1, count: paneIds.length })
}
