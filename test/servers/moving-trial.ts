import { strict as assert } from 'node:assert'
import { joinLocalVaults } from '#sync/account/join'
import { SessionKeys } from '#sync/client/session-keys'
import type { SyncEngine } from '#sync/items/context'
import { detachAccount } from '#sync/items/detach'
import { ACCOUNT_META } from '#sync/items/kept-vaults'
import { createSyncEngine } from '#sync/items/sync-engine'
import { RandomEdits } from '../profile/edits.ts'
import { enable, type FolderDevice, openFolderDevice } from '../profile/folder-trial.ts'
import { crypto } from '../profile/profile.ts'
import { type Person, signInAgain, signUp } from './account-server.ts'

interface Trial {
  server: {
    url: string
    /** Returns a function that restores the server's data of this moment. */
    backUp: () => () => Promise<void>
  }
  folder: string
  /** Where all devices are at first. Their vault has the id that it got there. */
  start: 'folder' | 'account'
  steps: number
  /** A random integer below its argument, reproducible for the same seed. */
  random: (below: number) => number
}

/**
 * Three devices move between a shared folder and an account, each when it likes, and are edited all the time. Meanwhile,
 * the server may be restored from a backup. Nothing may be lost or refused on the way, and nothing deleted may return.
 */
export async function tryToLoseMovedEdits({ server, folder, start, steps, random }: Trial): Promise<{ hosts: number }> {
  const edits = new RandomEdits(random)
  const ada = await signUp(server, 'ada')
  const people = [ada, await signInAgain(server, ada), await signInAgain(server, ada)]
  const devices: (FolderDevice & { engine?: SyncEngine | undefined })[] = []
  const edit = async ({ app: { store, vaults } }: FolderDevice) => edits.edit({ store, vault: await vaults.personal() })
  for (const person of people) {
    const device: (typeof devices)[number] = await openFolderDevice()
    devices.push(device)
    await edit(device)
    if (start === 'folder') await enable(device, folder)
    else device.engine = await signIn(device, person, server)
  }

  let restore = server.backUp()
  for (let step = 0; step < steps; step++) {
    const n = random(devices.length)
    const device = devices[n]!
    for (let count = random(4); count > 0; count--) await edit(device)
    const fate = random(30)
    if (fate < 4) {
      if (device.engine) await signOut(device, folder)
      else device.engine = await signIn(device, people[n]!, server)
    } else if (fate === 4) restore = server.backUp()
    else if (fate === 5) await restore()
    if (random(3) > 0) await (device.engine ?? device.folderSync).syncNow()
  }

  for (const [n, device] of devices.entries()) device.engine ??= await signIn(device, people[n]!, server)
  const end = await edits.settle(
    () => devices.map(({ app }) => app.store),
    async () => {
      for (const { engine } of devices) {
        assert.deepEqual((await engine!.syncNow()).errors, [])
        await engine!.resolveHeld('apply')
      }
    },
  )
  assert.deepEqual(end.returned, [], 'deleted hosts returned')
  for (const { app, engine } of devices) {
    assert.equal(engine!.state.rolledBack, undefined)
    engine!.dispose()
    await app.close()
  }
  return end
}

/** What the application does after a sign-in. */
export async function signIn(
  { app, folderSync }: FolderDevice,
  { userId, userKeys, kek, api, email }: Person,
  { url }: Trial['server'],
): Promise<SyncEngine> {
  await folderSync.disable()
  await app.store.meta.set(ACCOUNT_META, { userId, email, serverUrl: url })
  const session = new SessionKeys(app.store)
  Object.assign(session, { userId, userKeys: structuredClone(userKeys), kek: new Uint8Array(kek) })
  const settings = () => app.settings.get()
  const engine = createSyncEngine({ store: app.store, crypto, api, session, settings, timing: { pollIntervalMs: 0 } })
  await engine.refreshVaults()
  await joinLocalVaults(app.store)
  return engine
}

/** The account's vault stays on the device, which then shares it by the folder. */
async function signOut(device: FolderDevice & { engine?: SyncEngine | undefined }, folder: string): Promise<void> {
  device.engine!.dispose()
  device.engine = undefined
  await detachAccount(device.app.store)
  await enable(device, folder)
}
