/*
 * Checks folder sync between separate installations, and the way from an account to a folder and
 * back. Each installation is a container with its own store; what they share is a temporary
 * folder, an account server or both. A folder has to be picked in the dialog before it can be
 * enabled, so the tests queue a pick, choose, and then enable. Folder sync and an account exclude
 * each other, which is why the tests log out before enabling.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addHost, computer, credentials, hosts, sync } from '../../../test/main/accounts.ts'
import { containerForTest } from '../../../test/main/container.ts'
import { CHEAP_KDF } from '../../../test/profile/profile.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

/**
 * Cheap key derivation keeps the tests fast.
 */
const kdf = { secrets: CHEAP_KDF, lock: CHEAP_KDF, folderSync: CHEAP_KDF }
const passphrase = 'correct horse battery'

test('two installations share their hosts through a folder that was chosen in a dialog of the window', async () => {
  const path = temporaryFolder()
  const [here, there] = [await containerForTest({ kdf }), await containerForTest({ kdf })]
  expect(await here.invoke('folderSync.status')).toMatchObject({ enabled: false, state: null, devices: [] })
  // No pick is queued yet, so the dialog counts as cancelled and grants no path, and enabling is
  // refused next.
  expect(await here.invoke('folderSync.choose')).toMatchObject({ canceled: true, path: null })
  const enable = (text: string) => here.invoke('folderSync.enable', { path, passphrase: text })
  await expect(enable(passphrase)).rejects.toMatchObject({ code: 'SAVE_PATH_NOT_CHOSEN' })

  const host = hostIn(await here.container.app.vaults.personal(), { label: 'relay' })
  await here.container.app.entities.save(host)
  here.desktop.picks.push(path)
  expect(await here.invoke('folderSync.choose')).toEqual({ canceled: false, path, joins: false, createdAt: null })
  // Eleven characters are too few. The refusal does not use up the choice of the folder: the next
  // call succeeds without another dialog.
  await expect(enable('eleven char')).rejects.toMatchObject({ code: 'FOLDER_SYNC_WEAK_PASSPHRASE' })
  expect(await enable(passphrase)).toMatchObject({ enabled: true, label: path, items: 1, state: { status: 'idle' } })

  // Choosing the subfolder that was created in it means the same folder.
  there.desktop.picks.push(join(path, 'Velmarch Sync'))
  // The reply names the parent folder again, and joins is now true because the first installation
  // has set up its sync there.
  expect(await there.invoke('folderSync.choose')).toMatchObject({ path, joins: true, createdAt: expect.any(Number) })
  await there.invoke('folderSync.enable', { path, passphrase })
  expect(await there.container.app.store.getItem(host.id)).toMatchObject({ label: 'relay' })
  await there.until('folderSync.status', ({ devices }) => devices.length === 2)
  await there.until('sync.state', ({ status }) => status === 'idle')
  expect(await there.invoke('sync.now')).toMatchObject({ errors: [] })

  await there.invoke('folderSync.disable')
  // Disabling ends the sync but keeps the hosts that came through it, as the last line shows.
  expect(await there.invoke('folderSync.status')).toMatchObject({ enabled: false, items: 0 })
  await expect(there.invoke('sync.now')).rejects.toMatchObject({ code: 'LOCAL_ONLY' })
  expect(await there.container.app.store.getItem(host.id)).toMatchObject({ label: 'relay' })
})

test('folder sync before and after using an account has the same hosts, and loses no edit and no deletion', async () => {
  const { url } = await startAccountServer()
  const main = await computer('first', {}, { kdf }).start()
  const { invoke, container } = main
  await invoke('account.signup', { ...credentials(url), name: 'Ada' })
  const host = await addHost(main, 'first')
  await addHost(main, 'untouched')
  const deleted = await addHost(main, 'deleted')
  await sync(main)
  const path = temporaryFolder()
  main.desktop.picks.push(path, path)
  await invoke('folderSync.choose')
  // An account that is signed in blocks folder sync, even for a folder that was properly chosen.
  await expect(invoke('folderSync.enable', { path, passphrase })).rejects.toMatchObject({
    code: 'FOLDER_SYNC_SIGNED_IN',
  })

  await invoke('account.logout')
  expect(await invoke('folderSync.enable', { path, passphrase })).toMatchObject({ items: 3, state: { status: 'idle' } })
  // Reads the item again for each edit, so that the edit builds on what the store holds now and
  // not on the host as it was first saved.
  const edit = async (label: string) => {
    const item = await container.app.store.getItem(host.id)
    await container.app.entities.save({ ...item!, label } as typeof host)
  }
  await edit('second')
  await container.app.entities.delete([deleted.id])
  // One edit and one deletion make two.
  expect(await invoke('sync.now')).toMatchObject({ pushed: 2, errors: [] })
  // This edit is never synced to the folder, so it reaches the account just from the local store.
  await edit('third')

  await invoke('account.login', credentials(url))
  expect(await invoke('folderSync.status')).toMatchObject({ enabled: false, blockedByAccount: true })
  await sync(main)
  const other = await computer('second').start()
  await other.invoke('account.login', credentials(url))
  await sync(other)
  expect(await hosts(other)).toEqual(await hosts(main))
  // The edits were made to the account's version, and so replace it.
  const labels = ['third, of first', 'untouched, of untouched']
  // The edits changed the label alone, so the part after "of" still says first. The deleted host
  // is missing on both computers.
  expect(await hosts(other)).toEqual(labels.map((label) => `Personal: ${label}`))
  expect(container.app.accountLink.syncState).not.toHaveProperty('rolledBack')
})

test.each([
  ['has not changed', false],
  ['has changed meanwhile', true],
])('what was changed and deleted in a joined folder counts in an account that %s, too', async (_, hasChanged) => {
  const { url } = await startAccountServer()
  const path = temporaryFolder()
  const friend = await computer('friend', {}, { kdf }).start()
  const main = await computer('main', {}, { kdf }).start()
  // Whoever shares first sets up the folder and the next one joins it, so the friend has to come
  // before main.
  const share = async ({ desktop, invoke }: typeof main) => {
    desktop.picks.push(path)
    await invoke('folderSync.choose')
    await invoke('folderSync.enable', { path, passphrase })
  }
  const { settings, entities } = main.container.app
  await main.invoke('account.signup', { ...credentials(url), name: 'Ada' })
  await addHost(main, 'kept')
  const deleted = await addHost(main, 'deleted')
  await settings.set({ scrollback: 3000, fontSize: 12 })
  await sync(main)
  const other = await computer('other').start()
  await other.invoke('account.login', credentials(url))
  await sync(other)

  await main.invoke('account.logout')
  // With main logged out, this change reaches the account alone, and main meets it at its next
  // login.
  if (hasChanged) await other.container.app.settings.set({ fontSize: 20 })
  await sync(other)
  await share(friend)
  await share(main)
  await settings.set({ scrollback: 5000 })
  await entities.delete([deleted.id])
  await main.invoke('sync.now')
  await main.invoke('account.login', credentials(url))
  // Main comes first to bring its changes from the folder to the account, the other then fetches
  // them, and main syncs again for whatever the other has added.
  for (const device of [main, other, main]) await sync(device)
  for (const device of [main, other]) {
    expect(await hosts(device)).toEqual(['Personal: kept, of kept'])
    // The settings merge one by one: the scrollback of 5000 set in the folder wins over 3000,
    // while the font size of 20 set through the account survives beside it.
    expect(device.container.app.settings.get()).toMatchObject({ scrollback: 5000, fontSize: hasChanged ? 20 : 12 })
  }
})
