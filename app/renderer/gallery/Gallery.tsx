/*
 * Frames the gallery: a header with three choices of look, and the sample pages as tabs below. The
 * choices are local state that an effect passes on to the theme functions, so the pages get no
 * props for them.
 */
import { useEffect, useState } from 'react'
import { APP_THEME_IDS, type AppThemeId } from '#core-model/appearance/theme-ids'
import { BrandMark } from '../kit/display/BrandMark.tsx'
import { SegmentedControl } from '../kit/controls/SegmentedControl.tsx'
import { Select } from '../kit/controls/Select.tsx'
import { Tabs } from '../kit/controls/Tabs.tsx'
import { UI_SCALES, type UiScale, applyUiScale } from '../theme/scale.ts'
import { applyAppPalette, applyAppTheme } from '../theme/theme.ts'
import { BasicsPage } from './BasicsPage.tsx'
import { FormsPage } from './FormsPage.tsx'
import { LayersPage } from './LayersPage.tsx'
import { ListPage } from './ListPage.tsx'
import { MarksPage } from './MarksPage.tsx'
import { RowsPage } from './RowsPage.tsx'
import { optionsOf } from './Specimen.tsx'

const SCHEMES = ['system', 'light', 'dark'] as const
/**
 * Object.entries keeps the order written here, which becomes the order of the tabs. A key is both
 * the tab's label and its value, so the starting page below must be one of these names.
 */
export const PAGES = Object.entries({
  Basics: BasicsPage,
  Forms: FormsPage,
  Layers: LayersPage,
  List: ListPage,
  Rows: RowsPage,
  Marks: MarksPage,
})

export function Gallery() {
  const [scheme, setScheme] = useState<(typeof SCHEMES)[number]>('system')
  const [scale, setScale] = useState<UiScale>('default')
  const [theme, setTheme] = useState<AppThemeId>('velmarch')
  const [page, setPage] = useState('Basics')
  // Runs after the first render and whenever one of the three values changes, and then applies all
  // three again. There is no cleanup, so the last look stays when the gallery unmounts.
  useEffect(() => {
    applyAppTheme(scheme)
    applyUiScale(scale)
    applyAppPalette(theme, null)
  }, [scheme, scale, theme])

  // min-h-0 lets the main area become smaller than its content; without it a long page would
  // stretch the column.
  return (
    <div className="flex h-full flex-col">
      <header className="flex h-titlebar shrink-0 items-center gap-2 border-b bg-surface px-4">
        <BrandMark small />
        <h1 className="flex-1 font-semibold">Velmarch kit</h1>
        <SegmentedControl aria-label="Scheme" value={scheme} options={optionsOf(SCHEMES)} onChange={setScheme} />
        <SegmentedControl aria-label="Scale" value={scale} options={optionsOf(UI_SCALES)} onChange={setScale} />
        <Select
          aria-label="Theme"
          value={theme}
          options={optionsOf(APP_THEME_IDS)}
          onValueChange={setTheme}
          className="w-32"
        />
      </header>
      <main className="grid min-h-0 flex-1 grid-cols-1 px-4 pt-1 pb-3">
        <Tabs
          aria-label="Pages"
          value={page}
          onValueChange={setPage}
          items={PAGES.map(([name, Page]) => ({ value: name, label: name, content: <Page /> }))}
        />
      </main>
    </div>
  )
}
