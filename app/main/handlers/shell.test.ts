/*
 * Checks what windows ask of the desktop around them: opening addresses, file dialogs, saving,
 * menus, dragging, the title bar, logs and diagnostics. Each test gets a newly started container,
 * closed again afterwards. Requests go through `main` or a second window, and the results are read
 * from the fake desktop, the window frames and real files in the container's folder. The dialogs
 * answer with the paths that a test puts in `desktop.picks` beforehand.
 */
import { closeSync, linkSync, openSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type TestContainer, startContainer } from '../../../test/main/container.ts'

let main: TestContainer
beforeEach(async () => void (main = await startContainer()))
afterEach(() => main.close())

test('only addresses for a browser or a mail program are opened externally', async () => {
  const open = (url: string) => main.invoke('shell.openExternal', { url })
  // The scheme is accepted in capitals, and the address is opened in its normalised form.
  await open('HTTPS://Example.com')
  await expect(open('file:///etc/passwd')).rejects.toMatchObject({ message: 'URL scheme not allowed: file:' })
  // Not a URL at all, so it already fails at parsing, with another message than a forbidden
  // scheme.
  await expect(open('-flag')).rejects.toMatchObject({ code: 'VALIDATION', message: 'Invalid URL' })
  expect(main.desktop.opened).toEqual(['https://example.com/'])
})

test('a path from the save dialog is granted only to the window that asked', async () => {
  const { desktop, container, dir } = main
  const other = await main.openWindow()
  desktop.picks.push('/chosen')
  expect(await other.invoke('dialog.saveFile', {})).toEqual({ canceled: false, path: '/chosen' })
  // The other window asked for this path, so the first one has no grant for it.
  expect(() => container.saveGrants.check(main.window.pageId, '/chosen')).toThrow('save dialog')
  expect(container.saveGrants.take(other.pageId, '/chosen')).toBe('/chosen')

  // No pick is waiting, so the dialog counts as canceled. The folder it would have started in is
  // recorded all the same.
  expect(await main.invoke('dialog.openFile', { directory: true, startIn: 'downloads' })).toEqual({
    canceled: true,
    paths: [],
  })
  expect(desktop.dialogs.at(-1)).toMatchObject({ folder: true, defaultPath: join(dir, 'downloads') })
  await main.invoke('dialog.openFile', { startIn: 'ssh' })
  expect(desktop.dialogs.at(-1)).toMatchObject({ defaultPath: join(homedir(), '.ssh') })
})

test('a text is saved only where the person chose, and also in place of another file only this user can read it', async () => {
  const path = join(main.dir, 'kit.txt')
  const save = async (text = 'secret') => main.invoke('dialog.saveText', { path, text })
  await expect(save()).rejects.toThrow('save dialog')
  writeFileSync(path, 'old', { mode: 0o644 })
  // Held open across the save: this descriptor still reads 'old', which shows that the path was
  // given a new file and the old one was not written over.
  const reader = openSync(path, 'r')
  main.desktop.picks.push(path)
  await main.invoke('dialog.saveFile', {})
  await save()
  expect([readFileSync(reader, 'utf8'), readFileSync(path, 'utf8')]).toEqual(['old', 'secret'])
  // The old file had mode 0644, so its wider access must not pass to the new one.
  expect(statSync(path).mode & 0o777).toBe(0o600)
  closeSync(reader)

  // With a second name for the same file, the save must write into it. A replacement would leave
  // the old text under the other name.
  linkSync(path, `${path}.same`)
  main.desktop.picks.push(path)
  await main.invoke('dialog.saveFile', {})
  await save('newer')
  expect(readFileSync(`${path}.same`, 'utf8')).toBe('newer')
})

test('the menu in a title bar acts on its own window, and cannot paste by itself', async () => {
  const other = await main.openWindow()
  for (const id of ['tab.new', 'app:about', 'role:copy', 'role:paste']) await other.invoke('app.menuRun', { id })
  expect([other.heard('app.command'), other.heard('app.show')]).toEqual([
    [{ actionId: 'tab.new' }],
    [{ target: 'about' }],
  ])
  // Copying happens at once, while 'role:paste' opens a popup with a single Paste item that the
  // person still has to click.
  expect(other.frame.calls).toEqual([
    ['edit', 'copy'],
    ['popupMenu', [{ kind: 'item', label: 'Paste', role: 'paste' }]],
  ])
  // This id names a whole menu and not an item that can be run.
  await expect(other.invoke('app.menuRun', { id: 'menu:file' })).rejects.toMatchObject({
    details: { id: 'menu:file' },
  })

  // The desktop's own menu reaches the first window. The other still has just the one command from
  // above.
  main.desktop.menu[0]?.items?.find(({ label }) => label === 'Close Tab')?.click?.()
  expect([main.heard('app.command'), other.heard('app.command').length]).toEqual([[{ actionId: 'tab.close' }], 1])
})

test('dragging the top edge counts from its start, even if several steps arrive at once', async () => {
  const drag = (phase: 'start' | 'move' | 'end', dy: number) =>
    main.invoke('window.resizeDrag', { edge: 'top', phase, dx: 0, dy })
  // Sent without waiting in between. Each `dy` counts from the start of the drag, so 50 and then
  // 70 give 70 and not 120, and the 90 after the end is ignored. The bottom edge stays at 70 + 730
  // = 800.
  await Promise.all([drag('start', 0), drag('move', 50), drag('end', 70), drag('move', 90)])
  expect(main.window.frame.rect).toMatchObject({ y: 70, height: 730 })
})

test('the choice of title bar applies from the next start', async () => {
  await main.invoke('window.setSystemTitleBar', { enabled: true })
  // The window keeps its present style; only the stored choice has changed.
  expect(await main.invoke('window.chrome')).toMatchObject({
    style: 'frameless',
    systemTitleBar: true,
    restartNeeded: true,
  })
  expect(readFileSync(join(main.dir, 'window-chrome.json'), 'utf8')).toBe('{"systemTitleBar":true}')
})

test('log records of a window are written to the log, and diagnostics include the core once it runs', async () => {
  // The line break in the message becomes a space, so one record stays one line in the log.
  await main.send('log.write', { records: [{ ts: 0, level: 'warn', name: 'terminal', msg: 'two\nlines' }] })
  expect(readFileSync(join(main.dir, 'logs/velmarch.log'), 'utf8')).toBe(
    '1970-01-01T00:00:00.000Z WARN [renderer:terminal] two lines\n',
  )
  // Picks the fourth and fifth lines of the text, for the core and the secret storage.
  const lines = async () => (await main.invoke('diagnostics.get')).text.split('\n').slice(3, 5)
  expect(await lines()).toEqual(['Core: not started', 'Secret storage: system keychain (memory)'])
  // Starts the core, after which the same line shows its version.
  await main.container.core()
  expect((await lines())[0]).toMatch(/^Core: \d+\.\d+\.\d+ \(.+, .+\)$/)
})

test('requests that need a missing service fail, and all others are answered', async () => {
  // Works without an account, while the next request needs someone signed in and fails with a code
  // of its own.
  expect(await main.invoke('account.status')).toEqual({ mode: 'local', locked: false })
  await expect(main.invoke('teams.list')).rejects.toMatchObject({ code: 'NOT_SIGNED_IN' })
})
