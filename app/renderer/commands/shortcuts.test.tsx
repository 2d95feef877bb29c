/*
 * Checks the way from a key press to an action: first the text forms of accelerators, then key
 * events sent to an opened window with handlers registered for the actions. Most handlers append
 * to a `ran` array, which shows both what ran and in which order. The functions that undo a
 * registration go to `forThisTest`, and changed settings arrive through `main.emit`, as they would
 * from the main process.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { defaultSettings } from '#core-model/settings/settings'
import { ACTION_IDS, DEFAULT_SHORTCUTS } from '#core-model/settings/shortcuts'
import { destination, dispatchKey, forThisTest, openWindow } from '../../../test/window/frame.tsx'
import { registerNav } from '../frame/registry.ts'
import { ariaKeyShortcuts, formatAccelerator, normalizeAccelerator } from './accelerators.ts'
import { registerAction, registerActionOverride, runAction } from './actions.ts'

// The last three columns are the normalized, the displayed and the ARIA form. In "option++" the
// second plus is the key, because `partsOf` reads a final "++" that way. An empty accelerator
// gives no ARIA value at all, hence undefined.
test.each([
  ['shift+Control+w', 'linux', 'Ctrl+Shift+W', 'Ctrl+Shift+W', 'Control+Shift+W'],
  ['Shift+CmdOrCtrl+[', 'darwin', 'Cmd+Shift+[', '⌘⇧[', 'Meta+Shift+['],
  ['CmdOrCtrl+Plus', 'win32', 'Ctrl++', 'Ctrl++', 'Control+Plus'],
  ['option++', 'darwin', 'Alt++', '⌥+', 'Alt+Plus'],
  ['alt+left', 'linux', 'Alt+Left', 'Alt+Left', 'Alt+ArrowLeft'],
  ['', 'linux', '', '', undefined],
])('%j is normalized and displayed on %s', (text, platform, ...expected) => {
  const forms = [
    normalizeAccelerator(text, platform),
    formatAccelerator(text, platform),
    ariaKeyShortcuts(platform, text),
  ]
  expect(forms).toEqual(expected)
})

test.each(['linux', 'darwin'] as const)(
  'every action runs with its shortcut and from the menu on %s',
  async (platform) => {
    const main = await openWindow({}, { platform })
    const ran: string[] = []
    forThisTest(...ACTION_IDS.map((id) => registerAction(id, () => ran.push(id))))
    const codes: Record<string, string> = {
      '.': 'Period',
      ',': 'Comma',
      '/': 'Slash',
      '=': 'Equal',
      '-': 'Minus',
      '[': 'BracketLeft',
      ']': 'BracketRight',
    }
    // Actions without a default key can be reached only by the menu command below.
    const withKey = ACTION_IDS.filter((id) => DEFAULT_SHORTCUTS[platform][id])
    for (const id of withKey) {
      // Splitting at "+" works as long as no default uses the plus key itself, which would leave
      // an empty last part.
      const parts = DEFAULT_SHORTCUTS[platform][id]!.split('+')
      const key = parts.at(-1)!
      // Builds the physical key code: "W" becomes "KeyW", "1" becomes "Digit1" and "Left" becomes
      // "ArrowLeft". Names such as "F2" stay as they are.
      const code =
        codes[key] ??
        key
          .replace(/^[A-Z]$/, 'Key$&')
          .replace(/^\d$/, 'Digit$&')
          .replace(/^(Left|Right|Up|Down)$/, 'Arrow$&')
      const [ctrlKey, metaKey, altKey, shiftKey] = ['Ctrl', 'Cmd', 'Alt', 'Shift'].map((name) => parts.includes(name))
      // Simulates a layout whose keys type other characters.
      dispatchKey({ key: key.length === 1 ? 'ж' : key, code, ctrlKey, metaKey, altKey, shiftKey })
    }
    for (const actionId of ACTION_IDS) main.emit('app.command', { actionId })
    // Actions with a key come first, from the key presses, then all of them once more from the
    // menu.
    expect(ran).toEqual([...withKey, ...ACTION_IDS])
  },
)

test('an action runs the newest override, else the newest handler', async () => {
  await openWindow()
  const ran: string[] = []
  // Records its name and returns `result`. Undefined counts as handled; only false declines.
  const handler = (name: string, result?: false) => () => (ran.push(name), result)
  forThisTest(
    registerAction('tab.rename', handler('old')),
    registerActionOverride('tab.rename', handler('declines', false)),
  )
  // Only the newest handler is asked. When "new" declines, "old" is not tried, so the action
  // counts as not handled until "new" is removed.
  const undo = registerAction('tab.rename', handler('new', false))
  expect(runAction('tab.rename')).toBe(false)
  undo()
  expect(runAction('tab.rename')).toBe(true)
  expect(ran).toEqual(['declines', 'new', 'declines', 'old'])
})

// Each case holds Ctrl and Alt at the place of S, so it would be read as Ctrl+Alt+S if
// `eventToAccelerator` did not first rule out AltGr and compositions.
test.each<[string, KeyboardEventInit]>([
  ['AltGr, which Windows reports with Ctrl and Alt', { key: 'ś', modifierAltGraph: true }],
  ['a composition', { key: 's', isComposing: true }],
  ['the key that begins one', { key: 'Process', keyCode: 229 }],
])('%s types a character and runs no action', async (_, init) => {
  await openWindow({}, { platform: 'win32' })
  const serial = vi.fn()
  forThisTest(registerAction('terminal.serial', serial))
  expect(dispatchKey({ code: 'KeyS', ctrlKey: true, altKey: true, ...init })).toBe(true)
  expect(serial).not.toHaveBeenCalled()
})

// Latin letters count as typed: "f" at the place of Y finds. Cyrillic "а" counts by its place, F.
// "ß" at the place of "-" must not zoom out, and an unshifted "+" stands for "=". "/" typed with
// Shift on 7 drops the Shift and matches Ctrl+/.
test.each<[key: string, code: string, ran: string[], shiftKey?: boolean]>([
  ['u', 'KeyF', []],
  ['f', 'KeyY', ['terminal.find']],
  ['F', 'KeyY', ['terminal.find']],
  ['.', 'KeyE', ['terminal.sidePanel']],
  ['v', 'Period', []],
  ['а', 'KeyF', ['terminal.find']],
  ['ю', 'Period', ['terminal.sidePanel']],
  ['-', 'Slash', ['zoom.out']],
  ['-', 'Digit6', ['zoom.out']],
  ['ß', 'Minus', []],
  ['Dead', 'Equal', []],
  ['+', 'BracketRight', ['zoom.in']],
  ['à', 'Digit0', ['zoom.reset']],
  ['/', 'Digit7', ['help.field'], true],
])('Ctrl with %s at the place %s runs %j', async (key, code, expected, shiftKey = false) => {
  await openWindow()
  const ran: string[] = []
  forThisTest(...ACTION_IDS.map((id) => registerAction(id, () => ran.push(id))))
  dispatchKey({ key, code, ctrlKey: true, shiftKey })
  expect(ran).toEqual(expected)
})

test('a program that has the whole screen gets its keys, but not those that the person has chosen, lock, end a broadcast or close the pane', async () => {
  const main = await openWindow()
  const ran: string[] = []
  // `pane.splitRight` is not in this list but keeps its key as well: Ctrl+Shift+E does not match
  // `PROGRAM_KEY`, which allows Ctrl with or without Alt.
  const KEPT = ['broadcast.toggle', 'lock.now', 'pane.close'] as const
  const names = ['palette.open', 'tab.rename', 'terminal.serial', 'pane.splitRight', ...KEPT] as const
  forThisTest(...names.map((id) => registerAction(id, () => ran.push(id))))
  // Stands in for a terminal: the dispatcher looks for the `xterm` class and for
  // `data-full-screen` on the focused element or its ancestors.
  const screen = document.body.appendChild(document.createElement('div'))
  screen.innerHTML = '<textarea class="xterm"></textarea>'
  forThisTest(() => screen.remove())
  screen.querySelector('textarea')!.focus()
  // Clears the record first and sorts the result, so the expected lists below have to be in
  // alphabetical order.
  const press = async () => {
    ran.length = 0
    await userEvent.keyboard('{Control>}k{Alt>}slbw{/Alt}{Shift>}e{/Shift}{/Control}{F2}')
    return ran.toSorted()
  }
  expect(await press()).toEqual(names.toSorted())
  screen.toggleAttribute('data-full-screen')
  expect(await press()).toEqual([...KEPT, 'pane.splitRight'])
  // F2 is the same key as before, but now it is the person's choice, so the program no longer gets
  // it.
  main.emit('settings.changed', { ...defaultSettings(), shortcuts: { 'tab.rename': 'F2' } })
  expect(await press()).toEqual([...KEPT, 'pane.splitRight', 'tab.rename'])
})

test('a terminal gets keys that programs use unless the person has chosen them; an editor gets all', async () => {
  const main = await openWindow()
  const component = () => (
    <>
      <input aria-label="terminal" className="xterm" />
      <input aria-label="editor" data-shortcuts="local" />
      <input aria-label="field" />
    </>
  )
  const edit = vi.fn()
  forThisTest(registerNav({ ...destination('hosts', 1), component }), registerAction('hosts.edit', edit))
  // Clears the mock before each press, so the answer is about this field alone. It waits for the
  // element because the screen may not have rendered yet.
  async function runsIn(name: string): Promise<boolean> {
    edit.mockClear()
    await userEvent.type(
      await vi.waitUntil(() => document.querySelector(`[aria-label=${name}]`), 20_000),
      '{Control>}e{/Control}',
    )
    return edit.mock.calls.length > 0
  }
  expect([await runsIn('terminal'), await runsIn('editor'), await runsIn('field')]).toEqual([false, false, true])
  // The lower-case spelling also shows that stored keys are normalized before they are compared.
  // The editor still keeps the key, chosen or not.
  main.emit('settings.changed', { ...defaultSettings(), shortcutsLocal: { 'hosts.edit': 'ctrl+e' } })
  expect([await runsIn('terminal'), await runsIn('editor')]).toEqual([true, false])
  main.emit('settings.changed', { ...defaultSettings(), shortcutsLocal: { 'hosts.edit': '' } })
  expect(await runsIn('field')).toBe(false)
})
