import { strict as assert } from 'node:assert'
import { joinLocalVaults } from '#sync/account/join'
import { SessionKeys } from '#sync/client/session-keys'
import type { SyncEngine } from '#sync/items/context'
import { createSyncEngine } from '#sync/items/sync-engine'
import { RandomEdits } from '../profile/edits.ts'
import { enable, type FolderDevice, openFolderDevice } from '../profile/folder-trial.ts'
import { crypto } from '../profile/profile.ts'
import { type Person, signInAgain, signUp } from './account-server.ts'

interface Trial {
  server: { url: string }
  folder: string
  steps: number
  /** A random integer below its argument, reproducible for the same seed. */
  random: (below: number) => number
}

/**
 * Three devices that share a folder move to an account, one after the other, and are edited all the time. Nothing may be
 * lost or refused on the way.
 */
export async function tryToLoseMovedEdits({ server, folder, steps, random }: Trial): Promise<{ hosts: number }> {
  const edits = new RandomEdits(random)
  const ada = await signUp(server, 'ada')
  const people = [ada, await signInAgain(server, ada), await signInAgain(server, ada)]
  const devices: (FolderDevice & { engine?: SyncEngine })[] = []
  const edit = async ({ app: { store, vaults } }: FolderDevice) => edits.edit({ store, vault: await vaults.personal() })
  for (const _ of people) {
    const device = await openFolderDevice()
    devices.push(device)
    await edit(device)
    await enable(device, folder)
  }

  for (let step = 0; step < steps; step++) {
    const n = random(devices.length)
    const device = devices[n]!
    for (let count = random(4); count > 0; count--) await edit(device)
    if (random(Math.ceil(steps / 2)) === 0) device.engine ??= await signIn(device, people[n]!)
    if (random(3) > 0) await (device.engine ?? device.folderSync).syncNow()
  }

  for (const [n, device] of devices.entries()) device.engine ??= await signIn(device, people[n]!)
  const end = await edits.settle(
    () => devices.map(({ app }) => app.store),
    async () => {
      for (const { engine } of devices) {
        assert.deepEqual((await engine!.syncNow()).errors, [])
        await engine!.resolveHeld('apply')
      }
    },
  )
  for (const { app, engine } of devices) {
    assert.equal(engine!.state.rolledBack, undefined)
    engine!.dispose()
    await app.close()
  }
  return end
}

/** What the application does after a sign-in. */
async function signIn({ app, folderSync }: FolderDevice, { userId, userKeys, kek, api }: Person): Promise<SyncEngine> {
  await folderSync.disable()
  const session = new SessionKeys(app.store)
  Object.assign(session, { userId, userKeys: structuredClone(userKeys), kek: new Uint8Array(kek) })
  const settings = () => app.settings.get()
  const engine = createSyncEngine({ store: app.store, crypto, api, session, settings, timing: { pollIntervalMs: 0 } })
  await engine.refreshVaults()
  await joinLocalVaults(app.store)
  return engine
}
