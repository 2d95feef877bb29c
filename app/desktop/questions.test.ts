import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { next, withNotes } from '../../test/desktop/notes.ts'
import { activeTitle, windowProperty, windowTitles, xdo } from '../../test/desktop/person.ts'
import { soon } from '../../test/desktop/private-desktop.ts'
import type { MenuEntry, ShellWindow } from './desktop-shell.ts'

const notes = withNotes(`<body style="margin: 0">
<textarea style="width: 600px; height: 400px" autofocus></textarea>
<script>
heard = []
field = document.querySelector('textarea')
for (const type of ['keydown', 'focusout']) addEventListener(type, (event) => heard.push(event.key ?? type), true)
</script>`)
const QUESTION = { title: 'Notes', message: 'Delete “Plans”?', buttons: ['Delete', 'Keep'], defaultId: 1, cancelId: 1 }

function sampleMenu(chosen: string[]): MenuEntry[] {
  const item = (label: string, more?: object): MenuEntry => ({
    kind: 'item',
    label,
    click: () => chosen.push(label),
    ...more,
  })
  return [
    item('Copy', { enabled: false }),
    item('Paste', { role: 'paste' }),
    { kind: 'separator' },
    {
      kind: 'submenu',
      label: 'Sort',
      items: [item('By name', { checked: true }), item('By date', { checked: false })],
    },
    item('Find', { accelerator: 'CmdOrCtrl+F' }),
    item('Quit', { role: 'quit', click: undefined }),
  ]
}

function covered(window: ShellWindow) {
  return soon(() => window.run(`document.activeElement.localName === 'desktop-layer'`))
}

test('a menu works with keys, which the page does not see', async () => {
  const window = await notes.open()
  const chosen: string[] = []
  await notes.shell.clipboard.write({ 'text/plain': 'pasted' })
  for (const keys of [
    'Down Down Right Down Return',
    'Up Up space',
    's Return Left Down Escape',
    's Right Escape f Return',
    'Home Return',
  ]) {
    window.popupMenu(sampleMenu(chosen))
    await covered(window).toBe(true)
    await xdo('key', keys)
    await covered(window).toBe(false)
  }
  await soon(() => window.run('field.value')).toBe('pasted')
  expect(chosen).toEqual(['By date', 'Find', 'Find'])
  expect(await window.run('heard.filter((key) => key)')).toEqual([])
})

test('a menu opens on a right click and reacts to the pointer, but never to the page', async () => {
  const window = await notes.open()
  const chosen: string[] = []
  window.on('contextMenu', () => window.popupMenu(sampleMenu(chosen)))
  await xdo('mousemove 200 200 mousedown 3')
  await covered(window).toBe(true)
  await window.run(`for (const key of ['f', 'Enter']) dispatchEvent(new KeyboardEvent('keydown', { key }))`)
  // Neither the release, nor a disabled entry; then the submenu and its first entry.
  await xdo('mouseup 3 mousemove 240 220 click 1 mousemove 240 284 click 1 mousemove 420 284 click 1')
  await soon(() => chosen).toEqual(['By name'])

  await xdo('mousemove 200 200 click 3')
  await covered(window).toBe(true)
  await xdo('mousemove 100 100 click 1')
  await covered(window).toBe(false)
  expect(chosen).toEqual(['By name'])
})

test('the roles of the application menu have shortcuts unless the page handles them', async () => {
  const window = await notes.open()
  const chosen: string[] = []
  notes.shell.setMenu(sampleMenu(chosen))
  onTestFinished(() => notes.shell.setMenu([]))
  onTestFinished(notes.shell.on('beforeQuit', (quit) => (quit.hold(), chosen.push('quit'))))
  await xdo('key ctrl+q ctrl+f')
  await soon(() => chosen).toEqual(['quit'])
  await window.run(`field.onkeydown = (event) => event.key === 'a'`)
  await xdo('key ctrl+q alt+x a')
  await soon(() => window.run('field.value')).toBe('a')
  expect(chosen).toHaveLength(1)
})

test('message boxes show one at a time, ignore who types on, and are cancelled with their window', async () => {
  const window = await notes.open()
  const ask = (more?: object) => notes.shell.messageBox({ ...QUESTION, ...more })
  const answers = [ask({ defaultId: 0 }), ask(), ask({ defaultId: 0 }), ask({ defaultId: 0 })]
  for (const [i, [keys, answer]] of (
    [
      ['key a space b Tab Return sleep 0.4 key Return', 0],
      ['sleep 0.6 key Tab space', 0],
      ['key Escape', 1],
    ] as const
  ).entries()) {
    await covered(window).toBe(true)
    await xdo(keys)
    expect(await answers[i]).toBe(answer)
  }
  await covered(window).toBe(true)
  window.destroy()
  expect(await answers[3]).toBe(1)
})

test('aborting a message box cancels it, whether it is visible or queued', async () => {
  const window = await notes.open()
  const withdrawal = new AbortController()
  const ask = () => notes.shell.messageBox({ ...QUESTION, signal: withdrawal.signal })
  const answers = [ask(), ask()]
  await covered(window).toBe(true)
  withdrawal.abort()
  expect(await Promise.all(answers)).toEqual([1, 1])
  await covered(window).toBe(false)
})

test('without a window, the system shows the message box', async () => {
  for (const [key, chosen] of [
    ['Return', 0],
    ['Escape', 1],
  ] as const) {
    const answer = notes.shell.messageBox({ ...QUESTION, title: key, defaultId: 0 })
    await soon(activeTitle).toBe(key)
    await xdo('key', key)
    expect(await answer).toBe(chosen)
  }

  const withdrawal = new AbortController()
  const withdrawn = notes.shell.messageBox({ ...QUESTION, defaultId: 0, signal: withdrawal.signal })
  await soon(activeTitle).toBe(QUESTION.title)
  withdrawal.abort()
  expect(await withdrawn).toBe(1)
  await soon(windowTitles).toEqual([])
})

test('closing the overlays of a window closes its file dialog and its message boxes, including queued ones', async () => {
  const window = await notes.open()
  const ask = () => notes.shell.messageBox({ ...QUESTION, defaultId: 0 }, window)
  const answers = [ask(), ask(), notes.shell.openDialog({ title: 'Open' }, window)]
  await soon(activeTitle).toBe('Open')
  window.closeOverlays()
  expect(await Promise.all(answers)).toEqual([1, 1, []])
  await soon(windowTitles).toEqual(['Notes'])
  await covered(window).toBe(false)

  void ask()
  await covered(window).toBe(true)
})

test('file dialogs return the choice, belong to their window and close with it', async () => {
  const window = await notes.open()
  const { shell, desktop } = notes
  const folder = join(desktop.home, 'Plans')
  const files = ['a|ü.txt', 'b\nc.TXT'].map((name) => join(folder, name))
  await mkdir(folder)
  for (const file of [...files, join(folder, 'd.png')]) await writeFile(file, '')
  /** A dialog takes keys before it has read its folder, so they are pressed until it is gone. */
  const answer = async <Result>(title: string, keys: string, dialog: Promise<Result>) => {
    await soon(activeTitle).toBe(title)
    await soon(async () => (await activeTitle()) !== title || xdo('key --delay 200', keys)).toBe(true)
    return dialog
  }

  const filters = [{ name: 'Texts', extensions: ['txt'] }]
  const several = shell.openDialog({ title: 'Öffnen', defaultPath: files[0], multiple: true, filters }, window)
  expect(await answer('Öffnen', 'ctrl+a alt+o', several)).toEqual(files)
  const target = join(folder, 'new.txt')
  expect(await answer('Save', 'Return', shell.saveDialog({ title: 'Save', defaultPath: target }))).toBe(target)
  expect(await answer('Not', 'Escape', shell.saveDialog({ title: 'Not' }))).toBeNull()
  expect(await answer('In', 'alt+o', shell.openDialog({ title: 'In', defaultPath: folder, folder: true }))).toEqual([
    folder,
  ])

  const left = shell.openDialog({ title: 'Left' }, window)
  await soon(activeTitle).toBe('Left')
  await soon(() => windowProperty('Left', 'WM_TRANSIENT_FOR')).toMatch(/0x/)
  await covered(window).toBe(true)
  window.destroy()
  await next(window, 'closed')
  expect(await left).toEqual([])
  await soon(windowTitles).toEqual([])
})
