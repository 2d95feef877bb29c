/*
 * Tests the title bar in a rendered window: which buttons each style has and in what order,
 * dragging and double clicks, window state, resizing at the edges, and the application menu. The
 * second argument of openWindow sets the style, the side of the controls and the platform, and the
 * first replaces answers of the main process. What the window asked for is read back with
 * main.asked.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { MenuNode } from '#contract/ipc/views/menu'
import { defaultSettings } from '#core-model/settings/settings'
import { destination, dispatchKey, forThisTest, openWindow } from '../../../test/window/frame.tsx'
import { registerNav } from './registry.ts'

const bar = page.getByRole('banner', { name: 'Title bar' })
const menu = page.getByRole('menu')
/**
 * The names in document order, cut at the first " (", so a label that ends with a shortcut in
 * brackets still compares equal to its bare name.
 */
const buttons = () =>
  bar
    .getByRole('button')
    .elements()
    .map((button) => button.ariaLabel?.split(' (')[0])
    .join(', ')
/**
 * Electron moves the window from areas marked "drag", and the page gets no clicks there.
 */
const region = (element: Element) => getComputedStyle(element).getPropertyValue('-webkit-app-region')

/**
 * Has an entry of each kind that the menu treats differently. The accelerator of "tab.close" is
 * there to be ignored, because the settings decide the key of an action.
 */
const MODEL: MenuNode[] = [
  {
    kind: 'submenu',
    id: 'menu:file',
    label: 'File',
    submenu: [{ kind: 'action', id: 'sftp.new', label: 'SFTP', actionId: 'sftp.new' }],
  },
  { kind: 'separator' },
  { kind: 'role', id: 'role:copy', label: 'Copy', role: 'copy', accelerator: 'CmdOrCtrl+C' },
  { kind: 'action', id: 'tab.close', label: 'Close Tab', actionId: 'tab.close', accelerator: 'Ctrl+Shift+W' },
  { kind: 'app', id: 'app:about', label: 'About', command: 'about' },
]

test.each([
  ['frameless', 'right', 'linux', 'Application menu, Collapse sidebar, Minimize, Maximize, Close'],
  ['frameless', 'left', 'linux', 'Close, Maximize, Minimize, Application menu, Collapse sidebar'],
  ['overlay', 'right', 'win32', 'Application menu, Collapse sidebar'],
  ['inset', 'left', 'darwin', 'Collapse sidebar'],
  ['system', 'right', 'linux', 'Application menu, Collapse sidebar'],
] as const)('the %s bar, buttons %s', async (style, controls, platform, expected) => {
  const main = await openWindow({}, { style, controls, platform })
  expect(buttons()).toBe(expected)
  // With the system style, the bar is neither a handle for the window nor a place to maximise it.
  const isHandle = style !== 'system'
  expect(region(bar.element()) === 'drag').toBe(isHandle)
  expect(bar.getByRole('button').elements().map(region)).not.toContain('drag')
  await bar.dblClick()
  // A double click on a button must not reach the bar's own handling. The single request expected
  // below comes from the bar itself.
  await bar.getByRole('button', { name: /sidebar/ }).dblClick()
  expect(main.asked('window.control')).toEqual(isHandle ? [{ action: 'toggleMaximize' }] : [])
})

test('an event about the window is newer than an answer that arrives after it', async () => {
  const state = { focused: true, maximized: false, fullscreen: false }
  // Holds back the answer to window.chrome until the event has been sent.
  const late = Promise.withResolvers<void>()
  const main = await openWindow({
    'window.chrome': () =>
      late.promise.then(() => ({
        style: 'frameless',
        controls: 'right',
        systemTitleBar: false,
        restartNeeded: false,
        forced: null,
        state,
      })),
  })
  // Says full screen, while the answer released next still says otherwise. The button clicked
  // below exists only if the event wins.
  main.emit('window.state', { ...state, fullscreen: true })
  late.resolve()
  await bar.getByRole('button', { name: 'Exit full screen' }).click()
  // "Exit full screen" has to follow the sidebar button directly, which leaves no room for
  // Minimize.
  expect(buttons()).toMatch(/sidebar, Exit full screen, Close$/)
  // The page is marked as full screen, and the grips for resizing are gone.
  expect([document.documentElement.dataset['fullscreen'], document.querySelector('[data-grip]')]).toEqual([
    'true',
    null,
  ])
})

test('dragging an edge reports the distance from the start of the drag', async () => {
  const main = await openWindow()
  await userEvent.dragAndDrop(document.querySelector('[data-grip=top]')!, page.getByRole('main'))
  const reports = main.asked('window.resizeDrag')
  expect(reports[0]).toEqual({ edge: 'top', phase: 'start', dx: 0, dy: 0 })
  // Compares the reports of the end with a list of just the last report, so there is exactly one
  // and nothing follows it.
  expect(reports.filter(({ phase }) => phase === 'end')).toEqual([reports.at(-1)])
  // Measured from where the drag began. Distances between single movements would not have to add
  // up to this in the last report.
  expect(reports.at(-1)?.dy).toBeGreaterThan(100)
})

/**
 * The first field stands in for a terminal through its class, and the second is an ordinary field.
 */
const Fields = () => (
  <>
    <input aria-label="Terminal" className="xterm" />
    <input aria-label="Name" />
  </>
)

test('outside terminals the menu opens on Alt alone, shows all entries, and restores the focus before it runs one', async () => {
  // Filled in while app.menuRun is being answered, which shows where the focus was when the
  // command ran.
  let focusedAtRun: Element | null = null
  const main = await openWindow({
    'app.menu': () => MODEL,
    'app.menuRun': () => void (focusedAtRun = document.activeElement),
    'settings.get': () => ({ ...defaultSettings(), shortcuts: { 'tab.close': '' } }),
  })
  forThisTest(registerNav({ ...destination('hosts', 1), component: Fields }))
  // In a terminal both keys belong to the program that runs there, so neither may open the menu.
  await userEvent.type(page.getByLabelText('Terminal'), '{F10}{Alt}')
  const field = page.getByLabelText('Name')
  // Two ways in which Alt is not alone: a letter typed while it is held, and Alt pressed while
  // Control is down.
  await userEvent.type(field, '{Alt>}x{/Alt}{Control>}{Alt}{/Control}')
  // AltGraph reports a key name of its own and must not pass for Alt.
  dispatchKey({ key: 'AltGraph', code: 'AltRight' })
  expect(menu.query()).toBeNull()

  await userEvent.keyboard('{Alt}')
  // No key follows "Close Tab", because the settings above remove its shortcut although the model
  // names one.
  await expect.element(menu).toMatchTextContent(/^FileCopyCtrl\+CClose TabAbout$/)
  // The same key closes the menu, and the focus goes back to the field it came from.
  await userEvent.keyboard('{Alt}')
  await expect.element(field).toHaveFocus()
  await bar.getByRole('button', { name: 'Application menu' }).click()
  await menu.getByRole('menuitem', { name: /^Copy/ }).click()
  await expect.poll(() => main.asked('app.menuRun')).toEqual([{ id: 'role:copy' }])
  // Copy acts on the focused element, so the field must have the focus again before the command
  // runs, even when the menu was opened with the pointer.
  expect(focusedAtRun).toBe(field.element())
})
