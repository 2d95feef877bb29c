import { strict as assert } from 'node:assert'
import { join } from 'node:path'
import { canonicalJson } from '#core-model/canonical-json'
import type { Host } from '#core-model/hosts/hosts'
import type { Entity } from '#core-model/records/entities'
import { contentOf } from '#core-model/records/stamps'
import type { Store } from '#store/store'
import { hostIn, identityIn, tagIn } from '../profile/records.ts'
import { type Person, signInAgain, signUp } from './account-server.ts'
import { type Device, openDevice } from './synced-device.ts'

interface Trial {
  server: { url: string; restart: () => Promise<void> }
  folder: string
  steps: number
  /** A whole number below its argument, the same ones for the same seed. */
  random: (below: number) => number
}

/**
 * Three devices of one account edit at random, while requests and answers are lost and devices and server are killed.
 * In the end they hold the same, and each word that somebody wrote into a host is still in one, unless a person who had
 * it before their eyes deleted it.
 */
export async function tryToLoseEdits({ server, folder, steps, random }: Trial): Promise<{ hosts: number }> {
  const ada = await signUp(server, 'ada')
  const people = [ada, await signInAgain(server, ada), await signInAgain(server, ada)]
  /** Into hosts: of all others the server's version wins a conflict. */
  const written = new Set<string>()
  let words = 0
  const deleted = new Set<string>()
  const graveyard: Entity[] = []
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

  async function edit({ store, vault }: Device): Promise<void> {
    const word = `word${words++}.`
    let isWritten = false
    const change = async (inner: Store) => {
      const items = await inner.listItems({ type: ['host', 'tag', 'identity'], vaultId: vault.id })
      const item = items[random(items.length)]
      const updatedAt = Date.now()
      const restored = random(15) === 0 && graveyard[random(graveyard.length || 1)]
      // As an old snapshot brings it back: under its old id, and on whichever device.
      if (restored && !(await inner.getItem(restored.id)))
        await inner.putItem({ ...restored, updatedAt, seq: undefined })
      else if (!item || random(4) === 0) {
        const other = random(2) === 0 ? tagIn(vault, word) : identityIn(vault, { label: word, password: word })
        isWritten = random(3) > 0
        await inner.putItem(isWritten ? hostIn(vault, { notes: word }) : other)
      } else if (random(6) === 0) {
        if (item.type === 'host') for (const gone of wordsOf(item)) deleted.add(gone)
        graveyard.push(item)
        await inner.deleteItem(item.id)
      } else if (item.type === 'host') {
        isWritten = true
        await inner.putItem({ ...item, updatedAt, notes: item.notes + word })
      } else if (item.type === 'tag') await inner.putItem({ ...item, updatedAt, name: word })
      else await inner.putItem({ ...item, updatedAt, password: word })
    }
    await store.transaction(change)
    if (isWritten) written.add(word)
  }

  for (let step = 0; step < steps; step++) {
    const n = random(devices.length)
    const device = devices[n]!
    const run = random(3) > 0 ? device.engine.syncNow() : undefined
    for (let edits = random(4); edits > 0; edits--) await edit(device)
    const fate = random(30)
    if (fate === 0) await server.restart()
    else if (fate < 4) {
      await device.close()
      devices[n] = await open(people[n]!, n)
    } else if (fate < 6) await device.engine.resolveHeld(random(2) === 0 ? 'apply' : 'keep')
    // Some runs go on while another device begins.
    else if (random(3) > 0) await run
  }

  hasFaults = false
  let before = ''
  for (let round = 0; ; round++) {
    for (const { engine } of devices) {
      const { errors } = await engine.syncNow()
      assert.deepEqual(errors, [])
      await engine.resolveHeld('apply')
    }
    const [first, ...others] = await Promise.all(devices.map(contentsOf))
    if (first === before && others.every((other) => other === first)) break
    assert(round < 20, 'the devices never come to hold the same')
    before = first!
  }
  const hosts = await devices[0]!.store.listItems({ type: 'host' })
  const kept = new Set(hosts.flatMap(wordsOf))
  assert.deepEqual([...written.difference(kept).difference(deleted)], [], 'edits were lost')
  for (const device of devices) {
    assert.equal(await device.engine.pendingCount(), 0)
    assert.equal(device.engine.state.rolledBack, undefined)
    await device.close()
  }
  return { hosts: hosts.length }
}

const wordsOf = ({ notes }: Pick<Host, 'notes'>): string[] => notes.match(/word\d+\./g) ?? []

async function contentsOf({ store }: Device): Promise<string> {
  const items = await store.listItems()
  return canonicalJson(items.toSorted((a, b) => (a.id < b.id ? -1 : 1)).map((item) => [item.revision, contentOf(item)]))
}
