import { strict as assert } from 'node:assert'
import { cpSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { VelmarchApp } from '#services/app'
import { FolderSyncController } from '#sync/folder/controller'
import { nodeFolderIo } from '../../app/main/folder-sync/node-folder.ts'
import { FaultySyncTool } from '../system/faulty-sync-tool.ts'
import { RandomEdits } from './edits.ts'
import { CHEAP_KDF, openApp } from './profile.ts'

export interface FolderDevice {
  app: VelmarchApp
  folderSync: FolderSyncController
}

interface DeviceOptions {
  path?: string
  deviceName?: string
  clock?: () => number
}

export const PASSPHRASE = 'correct horse battery'

/** A profile whose folder sync runs only when the test starts it. */
export async function openFolderDevice({
  path,
  deviceName = 'test',
  clock,
}: DeviceOptions = {}): Promise<FolderDevice> {
  let folderSync: FolderSyncController | undefined
  const app = await openApp(path, {
    folderSync: (profile) =>
      (folderSync = new FolderSyncController({
        ...profile,
        deviceName,
        clock,
        kdfCost: CHEAP_KDF,
        openFolder: nodeFolderIo,
        timing: { pollIntervalMs: 0, pushDelayMs: 1e9 },
      })),
  })
  return { app, folderSync: folderSync! }
}

export const enable = ({ folderSync }: FolderDevice, location: string) =>
  folderSync.enable({ location, label: location, passphrase: PASSPHRASE })

interface Trial {
  folder: string
  devices: number
  steps: number
  /** A random integer below its argument, reproducible for the same seed. */
  random: (below: number) => number
}

/**
 * Profiles edit at random, with clocks that differ, while an unreliable sync tool copies their files and somebody deletes
 * some. Profiles are killed, and one is copied to another computer, after which both go on using it.
 */
export async function tryToLoseFolderEdits({ folder, devices: count, steps, random }: Trial) {
  let now = Date.now()
  const edits = new RandomEdits(random)
  const places = Array.from({ length: count }, (_, n) => join(folder, `${n}`))
  const copier = new FaultySyncTool(
    places.map((place) => join(place, 'Velmarch Sync')),
    random,
  )
  const clocks = [...places, ''].map((_, n) => () => now + (n - 1) * 400_000)
  const open = (n: number) => openFolderDevice({ path: join(folder, `${n}.db`), clock: clocks[n]! })

  const devices: FolderDevice[] = []
  for (const [n, place] of places.entries()) {
    await copier.copyAll()
    const device = await open(n)
    devices.push(device)
    await edits.edit({ store: device.app.store, vault: await device.app.vaults.personal() }, clocks[n]!())
    await enable(device, place)
  }

  for (let step = 0; step < steps; step++) {
    // From a second to five minutes: every hour, a device writes a snapshot and deletes the files that it includes.
    now += 1000 + random(300_000)
    const n = random(devices.length)
    const { app, folderSync } = devices[n]!
    const run = random(3) > 0 ? folderSync.syncNow() : undefined
    const vault = await app.vaults.personal()
    for (let left = random(4); left > 0; left--) await edits.edit({ store: app.store, vault }, clocks[n]!())
    const fate = random(30)
    if (fate < 3) {
      await app.close()
      devices[n] = await open(n)
    } else if (fate === 8 && devices.length === count) {
      await app.close()
      cpSync(join(folder, `${n}.db`), join(folder, `${count}.db`))
      devices[n] = await open(n)
      devices.push(await open(count))
      places.push(places[n]!)
    } else if (fate < 5) await folderSync.resolveHeld(random(2) === 0 ? 'apply' : 'keep')
    else if (fate < 8) {
      // Somebody deletes files, or all of them.
      const files = join(places[n]!, 'Velmarch Sync')
      for (const name of readdirSync(files))
        if (fate === 7 || random(3) === 0) rmSync(join(files, name), { force: true })
    } else if (random(3) > 0) await run
    if (random(2) === 0) await copier.copySome()
  }

  const end = await edits.settle(
    () => devices.map(({ app }) => app.store),
    async () => {
      // What is missing for long enough is sent again.
      now += 400_000
      for (const { folderSync } of devices) {
        await copier.copyAll()
        const { errors } = await folderSync.syncNow()
        assert.deepEqual(errors, [])
        await folderSync.resolveHeld('apply')
      }
    },
  )
  const statuses = devices.map(({ folderSync }) => folderSync.status())
  for (const { app } of devices) await app.close()
  return { ...end, statuses }
}
