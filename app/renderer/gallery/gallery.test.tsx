/*
 * Draws each gallery page in a browser and expects no serious axe findings in either colour
 * scheme.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { seriousFindings } from '../../../test/window/axe.ts'
import { draw } from '../../../test/window/kit.tsx'
import { applyAppTheme } from '../theme/theme.ts'
import { PAGES } from './Gallery.tsx'

test.each(PAGES)('axe finds no serious problem on the page %s, in light and dark mode', async (name, Page) => {
  // The theme outlives the drawn page, so it is reset even if the test fails.
  onTestFinished(() => applyAppTheme('system'))
  await draw(
    <div className={name === 'List' ? 'h-96' : 'h-screen'}>
      <Page />
    </div>,
  )
  // High enough that axe sees every component.
  await page.viewport(1400, 1600)
  for (const scheme of ['light', 'dark'] as const) {
    applyAppTheme(scheme)
    // A soft check lets the dark scheme run after light has failed.
    expect.soft(await seriousFindings(), scheme).toEqual([])
  }
})
