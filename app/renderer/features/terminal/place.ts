import type { TFunction } from 'i18next'
import { type Layout, leafIds } from '../../workspace/layout.ts'
import type { Pane } from '../../workspace/panes.ts'

const SIDES = { row: ['left', 'right'], column: ['top', 'bottom'] } as const

/** Panes of one host have the same title, so a tab with several also says where each is. */
export function nameInTab(t: TFunction<'terminal'>, layout: Layout, { paneId, title }: Pane): string {
  const place = placeOf(t, layout, paneId)
  return place ? t('arrange.pane', { title, place }) : title
}

/** The pane's position among the others; undefined if there is only one. */
export function placeOf(t: TFunction<'terminal'>, layout: Layout, paneId: string): string | undefined {
  if (layout.type === 'pane') return undefined
  const paneIds = leafIds(layout)
  const at = paneIds.indexOf(paneId)
  const side = paneIds.length === 2 && SIDES[layout.direction][at]
  return side ? t(`themes.place.${side}`) : t('themes.place.nth', { n: at + 1, count: paneIds.length })
}
