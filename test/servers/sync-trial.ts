import { strict as assert } from 'node:assert'
import { join } from 'node:path'
import { RandomEdits } from '../profile/edits.ts'
import { type Person, signInAgain, signUp } from './account-server.ts'
import { openDevice } from './synced-device.ts'

interface Trial {
  server: {
    url: string
    restart: () => Promise<void>
    /** Returns a function that restores the server's data of this moment. */
    backUp?: () => () => Promise<void>
  }
  folder: string
  steps: number
  /** A random integer below its argument, reproducible for the same seed. */
  random: (below: number) => number
}

/**
 * Three devices of one account edit at random, while requests and answers are lost and devices and server are killed.
 * At the end all have the same data, and each word that was written into a host still exists, unless a person deleted
 * it after seeing it.
 */
export async function tryToLoseEdits({ server, folder, steps, random }: Trial): Promise<{ hosts: number }> {
  const ada = await signUp(server, 'ada')
  const people = [ada, await signInAgain(server, ada), await signInAgain(server, ada)]
  const edits = new RandomEdits(random)
  let hasFaults = true

  const faulty = async (url: string, request: RequestInit) => {
    if (hasFaults && random(12) === 0) throw new TypeError('no connection')
    const answer = await fetch(url, request)
    if (!hasFaults || random(6) > 0) return answer
    await answer.arrayBuffer()
    throw new TypeError('the answer was lost')
  }
  const open = (person: Person, n: number) =>
    openDevice(server.url, person, {
      path: join(folder, `${n}.db`),
      fetch: faulty,
      timing: { pullLimit: 7, pushBatch: 5 },
    })
  const devices = await Promise.all(people.map(open))

  let restore = server.backUp?.()
  for (let step = 0; step < steps; step++) {
    const n = random(devices.length)
    const device = devices[n]!
    const run = random(3) > 0 ? device.engine.syncNow() : undefined
    for (let count = random(4); count > 0; count--) await edits.edit(device)
    const fate = random(30)
    if (fate === 0) await server.restart()
    else if (fate < 4) {
      await device.close()
      devices[n] = await open(people[n]!, n)
    } else if (fate < 6) await device.engine.resolveHeld(random(2) === 0 ? 'apply' : 'keep')
    else if (fate === 6) restore = server.backUp?.()
    else if (fate === 7) await restore?.()
    // Some syncs continue while another device starts one.
    else if (random(3) > 0) await run
  }

  hasFaults = false
  const end = await edits.settle(
    () => devices.map(({ store }) => store),
    async () => {
      for (const { engine } of devices) {
        const { errors } = await engine.syncNow()
        assert.deepEqual(errors, [])
        await engine.resolveHeld('apply')
      }
    },
  )
  for (const device of devices) {
    assert.equal(await device.engine.pendingCount(), 0)
    assert.equal(device.engine.state.rolledBack, undefined)
    await device.close()
  }
  return end
}
