/*
 * Checks the background picture in a real terminal pane, through computed styles and the theme
 * given to the terminal. Settings events change the theme, and a replaced answer changes the
 * picture.
 */
import { expect, test } from 'vitest'
import { defaultSettings } from '#core-model/settings/settings'
import { forThisTest } from '../../../../test/window/frame.tsx'
import { openWorkspace } from '../../../../test/window/workspace.ts'
import { runtimes } from '../../workspace/runtime/runtimes.ts'
import { getTheme } from '../../workspace/themes.ts'
import { refreshBackgroundImage, registerBackgroundPicture } from './background.ts'

test('a background image is dimmed so that the theme stays readable, and one of another type is refused', async () => {
  // Longer than a CSS variable can be.
  let dataUrl = `data:image/png;base64,${'AAAA'.repeat(600_000)}`
  // Reads the variable at each request, so assigning another URL later changes the next answer.
  const { main, open } = await openWorkspace({ 'terminalBackground.get': () => ({ dataUrl, width: 1, height: 1 }) })
  forThisTest(registerBackgroundPicture())
  const { el, ctl } = runtimes.get(await open())!
  const look = (terminalThemeId: string) => {
    const customThemes = [{ ...getTheme('dracula').theme, id: 'custom-faint', name: 'Faint', foreground: '#44475a' }]
    main.emit('settings.changed', {
      ...defaultSettings(),
      customThemes,
      terminalThemeId,
      'terminal.backgroundOpacity': 50,
    })
    return [getComputedStyle(el, '::before').backgroundImage, ctl.raw.options.theme?.background]
  }
  // The last two digits are the alpha: 00 lets the picture show through.
  expect(look('dracula')).toEqual([`url("${dataUrl}")`, '#282a3600'])
  expect(Number(getComputedStyle(el, '::before').opacity)).toBeLessThan(0.5)
  // This faint foreground leaves the picture no weight, so the background stays opaque.
  expect(look('custom-faint')[1]).toBe('#282a36')

  // SVG is not among the accepted types, so the refresh removes the previous picture.
  dataUrl = 'data:image/svg+xml;base64,AAAA'
  await refreshBackgroundImage()
  expect(look('dracula')).toEqual(['none', '#282a36'])
})
