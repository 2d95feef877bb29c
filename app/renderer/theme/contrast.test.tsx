/*
 * Measures the contrast of the real style sheet for each theme, in light and dark, with each
 * accent preset and with none. Every mark is painted on its grounds and compared with the ground
 * alone. Pairs below the required ratio are collected as text, so one failure lists them all.
 */
import { expect, onTestFinished, test } from 'vitest'
import { ACCENT_PRESETS } from '#core-model/appearance/appearance'
import { contrastRatio, toHex } from '#core-model/appearance/colours'
import { APP_THEME_IDS } from '#core-model/appearance/theme-ids'
import { draw } from '../../../test/window/kit.tsx'
import { applyAppPalette, applyAppTheme } from './theme.ts'

const PLAIN = ['bg-background', 'bg-surface', 'bg-raised']
/**
 * Two utilities in one string are two layers, as in "bg-surface bg-hover", because a hover colour
 * may let the ground shine through.
 */
const HOVERED = ['bg-surface-hover', ...PLAIN.map((ground) => `${ground} bg-hover`)]

/** A background is a list of layers from bottom to top. */
const NEEDS: [ratio: number, marks: string[], grounds: string[]][] = [
  [4.5, ['text-text', 'text-muted', 'text-subtle'], [...PLAIN, ...HOVERED, 'bg-primary-surface']],
  [4.5, ['text-on-primary'], ['bg-primary', 'bg-danger']],
  [4.5, ['text-danger'], [...PLAIN, 'bg-primary-surface']],
  // The frame of a control, and the highlight of a menu.
  [3, ['border-control', 'bg-primary', 'bg-danger'], PLAIN],
  [1.12, ['bg-hover'], PLAIN],
  [1.12, ['bg-surface-hover'], ['bg-surface']],
]

test.each(APP_THEME_IDS.flatMap((theme) => (['light', 'dark'] as const).map((scheme) => [theme, scheme] as const)))(
  'what the style sheet derives from %s %s stands out, with every accent',
  async (theme, scheme) => {
    const { container } = await draw(null)
    // Theme and palette apply beyond the container, so later tests would inherit them.
    onTestFinished(() => {
      applyAppTheme('system')
      applyAppPalette('velmarch', null)
    })
    applyAppTheme(scheme)
    const faint = [null, ...ACCENT_PRESETS].flatMap((accent) => {
      applyAppPalette(theme, accent)
      return NEEDS.flatMap(([ratio, marks, grounds]) =>
        marks.flatMap((mark) =>
          grounds.flatMap((ground) => {
            const found = contrastRatio(paint(container, `${ground} ${mark}`), paint(container, ground))
            return found < ratio ? [`${mark} on ${ground}: ${found.toFixed(2)}`] : []
          }),
        ),
      )
    })
    // Several accents can give the same message, which is then shown once.
    expect([...new Set(faint)]).toEqual([])
  },
)

/**
 * A single pixel is enough. The canvas accepts the computed colours as they are and blends
 * translucent ones over what is already there.
 */
const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!

/** The resulting colour of these utilities in nested elements. */
function paint(container: HTMLElement, layers: string): string {
  // Each layer is nested in the one before and painted in that order. The first should be opaque,
  // since the pixel still holds the previous colour.
  let parent = container
  for (const layer of layers.split(' ')) {
    parent = parent.appendChild(Object.assign(document.createElement('div'), { className: layer }))
    const { backgroundColor, borderColor, color } = getComputedStyle(parent)
    canvas.fillStyle = layer.startsWith('bg-') ? backgroundColor : layer.startsWith('text-') ? color : borderColor
    canvas.fillRect(0, 0, 1, 1)
  }
  // Removes the outermost layer and with it all nested ones, so the next measurement starts empty.
  container.lastElementChild?.remove()
  const [red = 0, green = 0, blue = 0] = canvas.getImageData(0, 0, 1, 1).data
  return toHex([red, green, blue])
}
