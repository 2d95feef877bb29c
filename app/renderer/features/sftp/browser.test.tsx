import { describe, expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { PreviewInfo } from '#contract/ipc/views/files'
import type { FsEntry } from '#core-model/files/fs-entry'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { defaultSettings } from '#core-model/settings/settings'
import { seriousFindings } from '../../../../test/window/axe.ts'
import { makeLibrary } from '../../../../test/profile/library.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { planThrough, progressAfter, progressOf } from '../../../../test/window/connect.ts'
import { fileEntry, transferView } from '../../../../test/window/files.ts'
import { LOCKED, UNLOCKED, forThisTest, openWindow } from '../../../../test/window/frame.tsx'
import { button } from '../../../../test/window/kit.tsx'
import { dialogButton } from '../../../../test/window/records.ts'
import { runAction } from '../../commands/actions.ts'
import { useUiStore } from '../../state/ui.ts'
import { applyConnectProgress, useConnectProgress } from '../../workspace/connect-progress.ts'
import { useFileConnections } from '../../workspace/files/connections.ts'
import { getRememberedPath, sftpProgressIdOf } from '../../workspace/files/targets.ts'
import { useTransfersPanel, useTransfersStore } from '../../workspace/files/transfers.ts'
import { openSftpForHost, openSftpPicker } from '../../workspace/open-sftp.ts'
import { patchPane } from '../../workspace/status.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { registerConnectFeature } from '../connect/register.ts'
import { useBrowsers } from './browsers.ts'
import { useFileDialogs } from './dialogs/file-dialog.ts'
import { editInPlace, toggleAdmin } from './pane/pane-actions.ts'
import { DND_MIME } from './pane/pane-drag.ts'
import { registerSftpFeature } from './register.tsx'

const FOLDERS: Record<string, FsEntry[]> = {
  '/here': [fileEntry('/here/notes.txt')],
  '/srv': [
    fileEntry('/srv/www', { type: 'dir' }),
    ...['a.png', 'b.png', 'c.txt'].map((name) => fileEntry(`/srv/${name}`)),
  ],
}

const remote = page.getByRole('listbox', { name: 'Files on web' })
const row = (name: string) => page.getByRole('option', { name, exact: true })
const listing = ({ path }: { path: string }) => ({ path, entries: FOLDERS[path] ?? [] })
const refuse = (code: string, message: string, details?: object) => () => {
  throw internalError(code, message, details)
}

async function openFiles(answers: Answers = {}) {
  let channels = 0
  const main = await openWindow({
    'entities.list': () => [],
    'fs.home': () => ({ path: '/here' }),
    'fs.roots': () => ({ roots: ['/'] }),
    'fs.list': listing,
    'sftp.open': () => ({ sftpId: `s${++channels}`, home: '/srv' }),
    'xfer.start': () => ({ xferId: 'x1', totalBytes: 100, totalFiles: 1 }),
    ...answers,
  })
  forThisTest(registerSftpFeature())
  onTestFinished(() => {
    useFileDialogs.setState({ shown: null })
    useTransfersPanel.setState({ open: false })
    useTransfersStore.setState(useTransfersStore.getInitialState())
  })
  return main
}

async function openHost(answers: Answers = {}) {
  const main = await openFiles(answers)
  const paneId = openSftpForHost({ id: newId(), label: 'web' })
  await expect.element(row('www')).toBeVisible()
  await expect.element(remote).toHaveFocus()
  return { main, paneId, right: useBrowsers.getState()[paneId]!.right }
}

describe('a file pane', () => {
  test('shows the folder that was requested last, even if it is refreshed while loading', async () => {
    const { main, right } = await openHost()
    const late = Promise.withResolvers<void>()
    main.answers['fs.list'] = (input) =>
      input.path === '/slow' ? late.promise.then(() => listing(input)) : listing(input)
    const slow = right.goTo('/slow')
    await Promise.all([right.goTo('/srv/www'), right.refresh()])
    late.resolve()
    await slow
    expect(right.state).toMatchObject({ status: 'ready', folder: { path: '/srv/www' } })
  })

  test('acts on nothing from the moment that another folder is opened', async () => {
    const { main, right } = await openHost()
    const left = useBrowsers.getState()[right.owner]!.left
    const late = Promise.withResolvers<void>()
    main.answers['fs.list'] = (input) => late.promise.then(() => listing(input))
    await row('notes.txt').click()
    await row('www').dblClick()
    await expect.element(button('Upload')).toBeDisabled()
    await userEvent.keyboard('{Control>}a{/Control}{Delete}{F2}{Enter}')
    await row('c.txt').click({ button: 'right', force: true })
    await expect.element(page.getByRole('menuitem', { name: 'New folder' })).toHaveAttribute('data-disabled')
    await userEvent.keyboard('{Escape}')
    await expect.element(remote).toHaveFocus()
    await userEvent.keyboard('{Backspace}')
    late.resolve()
    await expect
      .poll(() => right.state)
      .toMatchObject({ status: 'ready', folder: { path: '/srv', cursor: '/srv/www' } })
    expect(left.state.folder?.selection.ids.size).toBe(1)

    await userEvent.keyboard('{Control>}a{/Control}{Delete}')
    const question = page.getByRole('dialog', { name: 'Delete 4 items in web:/srv?' })
    await expect.element(question.getByText('a.png')).toBeVisible()
  })

  test('takes the key that closes the connect screen in front of it', async () => {
    const { right } = await openHost()
    forThisTest(registerConnectFeature())
    const id = sftpProgressIdOf(right.state.target)!
    const progress = { ...progressOf(planThrough('web'), { type: 'step', hop: 0, step: 'dial' }), id }
    applyConnectProgress(id, progress)
    await expect.element(page.getByRole('region', { name: 'Connecting to web' })).toHaveFocus()
    applyConnectProgress(id, progressAfter(progress, { type: 'ready' }))
    await userEvent.keyboard('{End}{ArrowUp}')
    expect(right.state.folder?.cursor).toBe('/srv/b.png')
  })

  test('keeps its folder after an error, and offers to reconnect only if its channel has closed', async () => {
    const { main, right } = await openHost()
    main.answers['fs.list'] = refuse('SFTP_PERMISSION_DENIED', 'Permission denied')
    await row('www').dblClick()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Permission deniedOpen as administrator')

    main.answers['fs.list'] = refuse('CONNECTION_LOST', 'The connection was lost')
    main.emit('sftp.state', { sftpId: 's1', isOpen: false })
    await expect.element(button('Reconnect')).toBeVisible()
    expect(Object.values(useFileConnections.getState())).toEqual(['closed'])
    expect(await seriousFindings()).toEqual([])
    main.answers['fs.list'] = refuse('NOT_FOUND', 'The SFTP channel is closed')
    await button('Refresh').last().click()
    await expect.element(page.getByRole('alert')).toMatchTextContent('web is not connected')
    main.answers['fs.list'] = listing
    await button('Reconnect').click()
    await expect.poll(() => right.state).toMatchObject({ folder: { path: '/srv', target: { sftpId: 's2' } } })
  })

  test('goes on with its folder and selection once its channel is open again', async () => {
    const { main, right } = await openHost()
    await row('b.png').click()
    main.answers['fs.list'] = refuse('CONNECTION_LOST', 'The connection was lost')
    main.emit('sftp.state', { sftpId: 's1', isOpen: false, isReturning: true })
    await expect.element(button('Reconnect')).toBeVisible()
    await expect.element(page.getByText('Reconnecting…')).toBeVisible()
    main.emit('sftp.state', { sftpId: 's1', isOpen: false, isReturning: false })
    await expect.element(page.getByText('The connection was lost.')).toBeVisible()
    main.answers['fs.list'] = listing
    main.emit('sftp.state', { sftpId: 's1', isOpen: true })
    await expect.element(button('Reconnect')).not.toBeInTheDocument()
    expect(right.state.folder).toMatchObject({ path: '/srv', cursor: '/srv/b.png' })
    expect([...right.state.folder!.selection.ids]).toEqual(['/srv/b.png'])
    expect(Object.values(useFileConnections.getState())).toEqual(['connected'])
  })

  test('reads after the unlock what it could not read under the lock', async () => {
    const { main, right } = await openHost()
    main.emit('lock.state', LOCKED)
    main.answers['fs.list'] = refuse('LOCKED', 'Velmarch is locked')
    await right.refresh()
    main.answers['fs.list'] = listing
    main.emit('lock.state', UNLOCKED)
    await expect.poll(() => right.state).toMatchObject({ status: 'ready', error: null })
  })

  test('offers the home folder if the folder of the last visit is gone', async () => {
    const hostId = newId()
    const lastSftpPaths = { [hostId]: { remote: '/gone' } }
    await openFiles({
      'settings.get': () => ({ ...defaultSettings(), lastSftpPaths }),
      'fs.list': (input) => (input.path === '/gone' ? refuse('SFTP_NO_SUCH_FILE', 'No such file')() : listing(input)),
    })
    openSftpForHost({ id: hostId, label: 'web' })
    await expect.element(page.getByText('No such file')).toBeVisible()
    await button('Go to the home folder').click()
    await expect.element(row('www')).toBeVisible()
    await expect.element(remote).toHaveFocus()
  })

  test('offers root the folder of the last visit, which was opened as root', async () => {
    const hostId = newId()
    const lastSftpPaths = { [hostId]: { remote: '/root' } }
    await openFiles({
      'settings.get': () => ({ ...defaultSettings(), lastSftpPaths }),
      'fs.list': (input) =>
        input.path === '/root' && input.target.kind === 'sftp' && input.target.sftpId === 's1'
          ? refuse('SFTP_PERMISSION_DENIED', 'denied')()
          : listing(input),
    })
    const paneId = openSftpForHost({ id: hostId, label: 'web' })
    await expect.element(button('Go to the home folder')).toBeVisible()
    await button('Open as administrator').click()
    await expect.poll(() => useBrowsers.getState()[paneId]!.right.state.folder?.path).toBe('/root')
  })

  test('shows the error of sudo, and can return from it', async () => {
    const { main, right } = await openHost()
    await right.goTo('/srv/www')
    const open = main.answers['sftp.open']
    main.answers['sftp.open'] = refuse('SFTP_UNAVAILABLE', 'no', { sudo: 'not-allowed' })
    toggleAdmin(right)
    await expect.element(page.getByText('This account may not use sudo on this host.')).toBeVisible()
    main.answers['sftp.open'] = open
    await button('Reopen as your own account').click()
    await expect.poll(() => right.state.folder?.path).toBe('/srv/www')
    expect(main.asked('sftp.close')).toEqual([{ sftpId: 's1' }])
  })

  test('a folder that the account may not list is opened as administrator', async () => {
    const { main, right } = await openHost()
    const { 'fs.list': list } = main.answers
    main.answers['fs.list'] = (input) =>
      input.path === '/srv/www' && input.target.kind === 'sftp' && input.target.sftpId === 's1'
        ? refuse('SFTP_PERMISSION_DENIED', 'denied')()
        : list!(input)
    await right.goTo('/srv/www')
    await button('Open as administrator').click()
    await expect.poll(() => right.state.folder?.path).toBe('/srv/www')
    expect(main.asked('sftp.open').at(-1)).toMatchObject({ asRoot: true })
  })

  test('begins where the account was last, not the administrator', async () => {
    const { right } = await openHost()
    const hostId = right.state.target.kind === 'host' ? right.state.target.hostId : ''
    await right.goTo('/srv/www')
    toggleAdmin(right)
    await expect.poll(() => right.state).toMatchObject({ status: 'ready', target: { asRoot: true } })
    await right.goTo('/root')
    expect([right.state.folder?.path, getRememberedPath(hostId)]).toEqual(['/root', '/srv/www'])
  })

  test.each(['copies', 'edits', 'other pane'])('opens as administrator without ending the %s', async (work) => {
    const { main, right } = await openHost({ 'sftp.editInPlace': () => ({ tempPath: '/tmp/a.png' }) })
    const { left } = useBrowsers.getState()[right.owner]!
    if (work === 'copies') useTransfersStore.setState({ items: { x1: transferView() }, order: ['x1'] })
    else if (work === 'edits') await editInPlace(right, right.state.folder!, right.state.folder!.entries[0]!)
    else left.show(right.state.target)
    await expect.poll(() => left.state.status).toBe('ready')
    toggleAdmin(right)
    await expect.poll(() => right.state.folder?.target).toEqual({ kind: 'sftp', sftpId: 's2' })
    expect([main.asked('sftp.close'), main.asked('xfer.cancel')]).toEqual([[], []])
  })

  test('renames an entry to a free name only', async () => {
    const { main } = await openHost({ 'fs.rename': () => ({}) })
    await row('a.png').click()
    await userEvent.keyboard('{F2}')
    await expect.element(dialogButton('Rename')).toBeDisabled()
    await userEvent.keyboard('b.png{Enter}')
    await expect.element(page.getByText('An item with this name already exists.')).toBeVisible()
    await userEvent.keyboard('{Home}a{Enter}')
    await expect.poll(() => main.asked('fs.rename')).toMatchObject([{ from: '/srv/a.png', to: '/srv/ab.png' }])
  })

  test('opens the trash from the message about what was moved there', async () => {
    await openHost({
      'sftp.trash.move': () => ({ moved: 3 }),
      'sftp.trash.list': () => ({ root: '/trash', items: [] }),
    })
    await userEvent.keyboard('{Control>}a{/Control}{Delete}')
    await button('Move to trash').click()
    await button('Trash…').click()
    await expect.element(page.getByRole('dialog', { name: 'Trash' })).toBeVisible()
  })

  test('offers to delete what could not be moved to the trash, and nothing before it', async () => {
    const { main } = await openHost({
      'sftp.trash.move': refuse('TRASH_MOVE_FAILED', 'no', { path: '/srv/b.png', reason: 'Other disk' }),
      'fs.remove': () => ({ removed: 1 }),
    })
    await userEvent.keyboard('{Control>}a{/Control}{Delete}')
    await button('Move to trash').click()
    await page
      .getByRole('dialog', { name: 'Could not move “b.png” to the trash' })
      .getByText('Delete permanently')
      .click()
    await expect.poll(() => main.asked('fs.remove').map(({ path }) => path)).toEqual(['/srv/b.png', '/srv/c.txt'])
  })

  test.each([
    ['somebody else has deleted', 'SFTP_NO_SUCH_FILE', /^No such file or folder: \/srv\/b.png/],
    ['nobody may delete', 'SFTP_PERMISSION_DENIED', /^Permission denied: \/srv\/b.png/],
  ])('a file that %s is named, without an offer to delete for good', async (_, kind, text) => {
    const cause = { kind, message: 'no', details: { path: '/srv/b.png' } }
    await openHost({ 'sftp.trash.move': refuse('TRASH_MOVE_FAILED', 'no', { path: '/srv/b.png', cause }) })
    await userEvent.keyboard('{Control>}a{/Control}{Delete}')
    await button('Move to trash').click()
    await expect.element(page.getByText(text)).toBeVisible()
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  })

  test('a host that refuses its trash late takes no key from somebody who types elsewhere', async () => {
    const moving = Promise.withResolvers<never>()
    const { main } = await openHost({ 'sftp.trash.move': () => moving.promise })
    await userEvent.keyboard('{Control>}a{/Control}{Delete}')
    await button('Move to trash').click()
    await expect.poll(() => main.asked('sftp.trash.move')).toHaveLength(1)
    const path = page.getByLabelText('Path').last()
    await path.click()
    await userEvent.keyboard('/a')
    moving.reject(internalError('TRASH_MOVE_FAILED', 'no', { path: '/srv/b.png', reason: 'Other disk' }))
    await expect.element(page.getByRole('alert').getByText('Could not move “b.png” to the trash')).toBeVisible()
    await expect.element(path).toHaveFocus()
    await page.getByRole('alert').getByRole('button').first().click()
    await expect.element(page.getByRole('dialog', { name: 'Could not move “b.png” to the trash' })).toBeVisible()
  })

  test('a long deletion shows its progress, and can be stopped', async () => {
    const removal = Promise.withResolvers<{ removed: number }>()
    const { main } = await openHost({
      'fs.remove': () => removal.promise,
      'files.stopRemoving': () => removal.reject(internalError('CANCELLED')),
    })
    await userEvent.keyboard('{Control>}a{/Control}{Delete}')
    await dialogButton('Delete permanently').click()
    await expect.poll(() => main.asked('fs.remove')).toHaveLength(1)
    const { workId } = main.asked('fs.remove')[0]!
    const progress = page.getByText('Deleting: 5120 files and folders so far.')
    await expect
      .poll(() => {
        main.emit('fs.removing', { workId: workId!, removed: 5120 })
        return progress.query()
      })
      .not.toBeNull()
    await button('Stop').click()
    await expect.element(page.getByText('Deletion stopped')).toBeVisible()
    await expect.element(progress).not.toBeInTheDocument()
    expect(main.asked('fs.remove')).toHaveLength(1)
  })

  test('accepts a drop into the folder below the pointer, unless it would change nothing or comes from elsewhere', async () => {
    const { main } = await openHost()
    const send = (type: string, name: string, dataTransfer: DataTransfer) =>
      row(name)
        .element()
        .dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }))
    const fsTarget = { kind: 'sftp', sftpId: 's1' }
    const own = new DataTransfer()
    send('dragstart', 'a.png', own)
    for (const text of ['', '{"fsTarget":{"kind":"local"},"paths":["/home/ann/.ssh/id_rsa"]}']) {
      const foreign = new DataTransfer()
      foreign.setData(DND_MIME, text)
      send('drop', 'www', foreign)
    }
    send('drop', 'c.txt', own)
    send('drop', 'www', own)
    send('dragend', 'a.png', own)
    send('drop', 'www', own)
    await expect
      .poll(() => main.asked('xfer.start'))
      .toMatchObject([{ src: { paths: ['/srv/a.png'] }, dst: { target: fsTarget, dir: '/srv/www' } }])
  })

  test('sorting keeps the rows, but a new listing gives another file a row of its own', async () => {
    const { main, right } = await openHost()
    const first = row('a.png').element()
    await page.getByRole('button', { name: 'Sort by Name' }).last().click()
    await expect.poll(() => row('c.txt').element()).toBe(first)
    main.answers['fs.list'] = () => ({ path: '/srv', entries: FOLDERS['/srv']!.filter(({ name }) => name !== 'c.txt') })
    await right.refresh()
    await expect.element(row('c.txt')).not.toBeInTheDocument()
    expect(first.isConnected).toBe(false)
  })

  test('refreshes when a transfer ends, not before, and keeps a half-typed path', async () => {
    const { main } = await openHost()
    await row('notes.txt').click()
    await button('Upload').click()
    await expect.element(button('Pause')).toBeVisible()
    expect(await seriousFindings()).toEqual([])
    const path = page.getByRole('textbox', { name: 'Path' }).last()
    await path.fill('/va')
    const listings = main.asked('fs.list').length

    const { xferId, totalBytes, totalFiles, filesDone, currentPath, rateBps, etaMs } = transferView()
    main.emit('xfer.progress', {
      xferId,
      totalBytes,
      totalFiles,
      filesDone,
      currentPath,
      rateBps,
      etaMs,
      bytesDone: 40,
    })
    await expect.element(page.getByRole('progressbar')).toHaveAttribute('aria-valuenow', '40')
    expect(main.asked('fs.list')).toHaveLength(listings)
    main.answers['fs.list'] = () => ({ path: '/srv', entries: [fileEntry('/srv/new')] })
    main.emit('xfer.done', { xferId, status: 'ok', skipped: 0 })
    await expect.element(row('new')).toBeVisible()
    await expect.element(page.getByText('Uploaded notes.txt', { exact: true })).toBeVisible()
    await expect.element(path).toHaveValue('/va')
  })
})

test('the cursor keys choose a host for a new connection, and a screen reader hears which', async () => {
  const made = makeLibrary(3).hosts.map((host, at) => ({ ...host, label: ['db', 'mail', 'web'][at]! }))
  const hosts = made.map((host) => ({ ...host, revision: 0, dirty: false, localOnly: false }))
  await openFiles({ 'entities.list': ({ type }) => (type === 'host' ? hosts : []) })
  openSftpPicker()
  await expect.element(page.getByRole('button', { name: /web/ })).toBeVisible()
  await userEvent.keyboard('{Enter}{ArrowDown}{ArrowDown}')
  await expect.element(page.getByRole('status').getByText(/^mail, .*3 matches/)).toBeInTheDocument()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => Object.values(useTabsStore.getState().panes)).toMatchObject([{ hostId: hosts[1]!.id }])
})

test('a pane whose session has ended continues with a new one in the same folder', async () => {
  const main = await openFiles({ 'sftp.open': refuse('NOT_FOUND', 'No such session') })
  const origin = { protocol: 'ssh', target: { quick: { username: 'ann', address: 'web', port: 22 } } } as const
  const paneId = tabs.openSftp({ sessionId: 'old', title: 'SFTP · web', origin })
  await expect.element(button('Connect again…')).toBeVisible()
  expect(main.asked('sftp.open')).toMatchObject([{ sessionId: 'old' }, origin.target])
  await useBrowsers.getState()[paneId]!.right.goTo('/here')
  await button('Connect again…').click()

  main.answers['sftp.open'] = () => ({ sftpId: 's1', home: '/srv' })
  const terminal = Object.values(useTabsStore.getState().panes).find(({ kind }) => kind === 'terminal')!
  tabs.attachSession(terminal.paneId, 'new')
  patchPane(terminal.paneId, { state: 'ready' })
  await expect.element(remote.getByText('notes.txt')).toBeVisible()
  expect(main.asked('sftp.open').at(-1)).toEqual({ sessionId: 'new' })
})

describe('the editor', () => {
  const text = page.getByRole('textbox', { name: 'Contents of c.txt' })

  async function edit(content: string, answers: Answers = {}) {
    const { main } = await openHost({
      'sftp.readText': () => ({ text: content, size: 1, machine: ['here'] }),
      ...answers,
    })
    await userEvent.keyboard('{End}{Enter}')
    await expect.element(text).toHaveFocus()
    return main
  }

  test('keeps text typed during a save, when the screen changes, and until the confirmation is answered', async () => {
    const written = Promise.withResolvers<{ size: number }>()
    const main = await edit('one\r\n', { 'sftp.writeText': () => written.promise })
    await userEvent.keyboard('é{Tab}{Control>}s{/Control}x')
    written.resolve({ size: 1 })
    await expect.element(page.getByText('Saved c.txt', { exact: true })).toBeVisible()
    expect(main.asked('sftp.writeText')).toMatchObject([{ text: 'é\tone\r\n', machine: ['here'] }])
    await expect.element(page.getByText('Lines: 2 · Bytes: 9')).toBeVisible()
    expect(await seriousFindings(page.getByRole('dialog').element())).toEqual([])

    runAction('tab.close')
    expect(Object.keys(useBrowsers.getState())).toHaveLength(1)
    useUiStore.getState().setActiveNav('sessions')
    await userEvent.keyboard('{Escape}')
    await button('Discard').click()
    await expect.element(text).not.toBeInTheDocument()
  })

  test.each([
    ['\r\n', 'a\r\nb', 'x\r\n1\r\n2a\r\nb'],
    ['\r', 'a\rb\r', 'x\r1\r2a\rb\r'],
    ['\n and \r\n', 'a\r\nb\rc\nd', 'x\n1\n2a\r\nb\rc\nd'],
  ])('keeps line ends of %j, and uses them for what is typed and pasted', async (_, before, after) => {
    const main = await edit(before, { 'sftp.writeText': () => ({ size: 1 }) })
    await userEvent.keyboard('x{Enter}')
    const pasted = new DataTransfer()
    pasted.setData('text/plain', '1\n2')
    text.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData: pasted, bubbles: true }))
    await userEvent.keyboard('{Control>}s{/Control}')
    await expect.poll(() => main.asked('sftp.writeText')).toMatchObject([{ text: after }])
  })

  test('asks before it overwrites what somebody else has changed', async () => {
    const main = await edit('one', {
      'sftp.writeText': ({ before }) => {
        if (before !== undefined) throw internalError('FILE_CHANGED', 'changed')
        return { size: 1 }
      },
    })
    await userEvent.keyboard('x{Control>}s{/Control}')
    await button('Cancel').click()
    await userEvent.keyboard('{Control>}s{/Control}')
    await button('Overwrite').click()
    await expect.element(page.getByText('Saved c.txt', { exact: true })).toBeVisible()
    expect(main.asked('sftp.writeText').map(({ before }) => before)).toEqual(['one', 'one', undefined])
    expect(main.asked('window.setUnsaved')).toEqual([{ unsaved: true }, { unsaved: false }])
  })

  test.each(['sftp.readText', 'sftp.writeText'] as const)(
    'goes on as administrator after a refused %s',
    async (step) => {
      const denied = ({ sftpId }: { sftpId: string }) =>
        sftpId === 's1' ? refuse('SFTP_PERMISSION_DENIED', 'denied')() : { text: 'one', size: 1, machine: ['here'] }
      const { main } = await openHost({
        'sftp.readText': () => ({ text: 'one', size: 1, machine: ['here'] }),
        'sftp.writeText': () => ({ size: 1 }),
        [step]: denied,
      })
      await userEvent.keyboard('{End}{Enter}')
      if (step === 'sftp.writeText') {
        await expect.element(text).toHaveFocus()
        await userEvent.keyboard('x{Control>}s{/Control}')
      }
      await button('Open as administrator').click()
      await expect.poll(() => main.asked('sftp.open').at(-1)).toMatchObject({ asRoot: true })
      await expect.element(text).toHaveFocus()
      await userEvent.keyboard('y{Control>}s{/Control}')
      await expect.element(page.getByText('Saved c.txt', { exact: true })).toBeVisible()
    },
  )

  test('shows the questions of a new connection, since the pane is behind it', async () => {
    await edit('one')
    const { right } = Object.values(useBrowsers.getState())[0]!
    const id = sftpProgressIdOf(right.state.target)!
    const progress = { ...progressOf(planThrough('web')), id }
    useConnectProgress.setState({ views: { [id]: { screen: 'shown', progress, skippable: false } } })
    await expect.element(page.getByRole('dialog').getByRole('region', { name: 'Connecting to web' })).toHaveFocus()
    useConnectProgress.setState({ views: {} })
    await expect.element(text).toHaveFocus()
  })

  test('opens and searches a million lines, and does not save more than the limit', async () => {
    await edit(`${'\n'.repeat(1_048_576 - 7)}End end`)
    await userEvent.keyboard('{Control>}f{/Control}END{Enter}')
    await expect.element(page.getByText('2 of 2')).toBeVisible()
    await expect.element(page.getByText('1048570', { exact: true })).toBeVisible()
    await userEvent.keyboard('{Escape}over')
    await expect.element(text.getByText('End over')).toBeVisible()
    await expect.element(button('Save')).toBeDisabled()
  })
})

test('the preview shows only the current file, and closes every preview that it has opened', async () => {
  const first = Promise.withResolvers<void>()
  const open = async ({ path }: { path: string }): Promise<PreviewInfo> => {
    if (path === '/srv/a.png') await first.promise
    return { previewId: path, name: path, size: 1, mtime: 1, kind: 'text', text: `in ${path}` }
  }
  const { main } = await openHost({ 'preview.open': open })
  await row('a.png').click()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('1 of 3')).toBeVisible()
  await userEvent.keyboard('{ArrowRight}')
  await expect.element(page.getByText('in /srv/b.png')).toBeVisible()
  first.resolve()
  await expect.poll(() => main.asked('preview.close')).toHaveLength(1)
  await expect.element(page.getByText('in /srv/b.png')).toBeVisible()

  await userEvent.keyboard('{F3}')
  await expect
    .poll(() => main.asked('preview.close'))
    .toEqual([{ previewId: '/srv/a.png' }, { previewId: '/srv/b.png' }])
  await expect.element(row('b.png')).toHaveAttribute('aria-selected', 'true')
  await expect.element(remote).toHaveFocus()
})

test('a drawing whose frame has lost its process is said not to be shown', async () => {
  const drawing = {
    name: 'a.svg',
    size: 1,
    mtime: 1,
    kind: 'image',
    mime: 'image/svg+xml',
    url: 'about:blank',
  } as const
  await openHost({ 'preview.open': () => ({ ...drawing, previewId: '1' }) })
  await row('a.png').click()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => document.querySelector('iframe')?.dispatchEvent(new Event('error'))).toBe(true)
  await expect.element(page.getByText('No preview')).toBeVisible()
})
