/*
 * Checks the choice of title bar style and the side of the window buttons, with the environment
 * and the desktop's settings passed in as plain values.
 */
import { expect, test } from 'vitest'
import { decideChrome, detectControlsSide } from './chrome.ts'

test.each([
  ['win32', false, {}, 'overlay', null],
  ['darwin', false, { VELMARCH_TITLEBAR: 'other' }, 'inset', null],
  ['linux', false, { DISPLAY: ':1' }, 'frameless', null],
  ['linux', false, { DISPLAY: ':0' }, 'system', 'wslg'],
  ['linux', true, { DISPLAY: ':0' }, 'system', null],
  ['linux', true, { DISPLAY: ':0', VELMARCH_TITLEBAR: 'custom' }, 'frameless', null],
  ['darwin', false, { VELMARCH_TITLEBAR: 'system' }, 'system', null],
])("on %s with the system's title bar: %s and %j, the style is %s", (platform, systemTitleBar, env, style, forced) => {
  // WSL and its folder are reported as present in every row, so the platform, the display and the
  // two settings decide.
  expect(decideChrome({ platform, systemTitleBar, env, isWsl: true, exists: () => true })).toEqual({ style, forced })
})

// In the first row the earlier ButtonsOnLeft line wins; the later one, without an X, would give
// right.
test.each([
  ['KDE', '[buttons]\n ButtonsOnLeft = XIA\nButtonsOnLeft=M', 'left'],
  ['KDE', 'ButtonsOnLeft=MS\nButtonsOnRight=X', 'right'],
  ['ubuntu:GNOME', "'minimize, close:appmenu'\n", 'left'],
  ['GNOME', "'appmenu:minimize,close'", 'right'],
  ['GNOME', "'close'", 'right'],
  ['GNOME', null, 'right'],
  ['', "'close:'", 'right'],
])('the desktop "%s" with %j has its window buttons on the %s', async (desktop, text, side) => {
  const env = { XDG_CURRENT_DESKTOP: desktop, HOME: '/home/a' }
  // Answers for one path, which proves that the folder is derived from HOME when XDG_CONFIG_HOME
  // is absent.
  const readText = async (path: string) => (path === '/home/a/.config/kwinrc' ? text : null)
  expect(await detectControlsSide({ platform: 'linux', env, readText, gsettings: async () => text })).toBe(side)
})
