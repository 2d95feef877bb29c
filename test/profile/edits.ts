import { strict as assert } from 'node:assert'
import { canonicalJson } from '#core-model/canonical-json'
import type { Host } from '#core-model/hosts/hosts'
import type { Entity, Vault } from '#core-model/records/entities'
import { contentOf } from '#core-model/records/stamps'
import { readSettings } from '#core-model/settings/settings'
import type { ServiceContext } from '#services/context'
import { readStoredSettings, storeSettings } from '#services/device/settings-storage'
import type { Store } from '#store/store'
import { hostIn, identityIn, tagIn } from './records.ts'

/**
 * Makes random edits on several devices. At the end all must have the same data, and each word that was written into a
 * host or a list of the settings must still exist, unless a person deleted it after seeing it.
 */
export class RandomEdits {
  readonly #random: (below: number) => number
  /** For records without these words, the other side's version may win a conflict. */
  readonly #written = new Set<string>()
  readonly #deleted = new Set<string>()
  /** The hosts that were deleted, as the person saw them. */
  readonly #gone: Host[] = []
  readonly #restored = new Set<string>()
  readonly #graveyard: Entity[] = []
  /** The hosts that are open in an editor, which saves only the address. */
  readonly #editors = new WeakMap<Store, Host>()
  #words = 0

  constructor(random: (below: number) => number) {
    this.#random = random
  }

  async edit({ store, vault }: { store: Store; vault: Pick<Vault, 'id'> }, updatedAt = Date.now()): Promise<void> {
    const random = this.#random
    const word = `word${this.#words++}.`
    let isWritten = false
    // As the services do: no two versions of a record have the same time.
    const after = (item: Entity): number => Math.max(updatedAt, item.updatedAt + 1)
    const change = async (inner: Store) => {
      const editing = this.#editors.get(store)
      if (editing && random(6) === 0) {
        const newest = await inner.getItem(editing.id)
        const host = newest?.type === 'host' ? newest : { ...editing, vaultId: vault.id, seq: undefined }
        this.#deleted.add(host.address)
        if (!newest) this.#restored.add(host.id)
        this.#editors.delete(store)
        isWritten = true
        return inner.putItem({ ...host, updatedAt: after(host), address: word })
      }
      if (random(8) === 0 && (await inner.listVaults()).length > 0) {
        isWritten = true
        return this.#editSettings({ store: inner, clock: () => updatedAt }, word)
      }
      const items = await inner.listItems({ type: ['host', 'tag', 'identity'], vaultId: vault.id })
      const item = items[random(items.length)]
      if (item?.type === 'host' && random(6) === 0) this.#editors.set(store, item)
      const restored = random(15) === 0 && this.#graveyard[random(this.#graveyard.length || 1)]
      // Restores a deleted record like an old snapshot does: with its old id, on any device.
      if (restored && !(await inner.getItem(restored.id))) {
        this.#restored.add(restored.id)
        await inner.putItem({ ...restored, vaultId: vault.id, updatedAt: after(restored), seq: undefined })
      } else if (!item || random(4) === 0) {
        const other = random(2) === 0 ? tagIn(vault, word) : identityIn(vault, { label: word, password: word })
        isWritten = random(3) > 0
        await inner.putItem(isWritten ? hostIn(vault, { notes: word }) : other)
      } else if (random(6) === 0) {
        if (item.type === 'host') {
          this.#gone.push(item)
          for (const gone of wordsOf(item)) this.#deleted.add(gone)
        }
        this.#graveyard.push(item)
        await inner.deleteItem(item.id)
      } else if (item.type === 'host') {
        isWritten = true
        await inner.putItem({ ...item, updatedAt: after(item), notes: item.notes + word })
      } else if (item.type === 'tag') await inner.putItem({ ...item, updatedAt: after(item), name: word })
      else await inner.putItem({ ...item, updatedAt: after(item), password: word })
    }
    await store.transaction(change)
    if (isWritten) this.#written.add(word)
  }

  async #editSettings(context: Pick<ServiceContext, 'store' | 'clock'>, word: string): Promise<void> {
    const rules = [...(await rulesOf(context))]
    if (this.#random(3) === 0)
      for (const { regex } of rules.splice(this.#random(rules.length), 1)) this.#deleted.add(regex)
    rules.push({ regex: word, color: '#ff0000' })
    await storeSettings(context, { keywordHighlight: { enabled: true, rules }, scrollback: 1000 + this.#random(9) })
  }

  /**
   * `exchange` syncs every device once. Returns the final number of hosts, and those that somebody had deleted. Only
   * who keeps what others have deleted may cause the latter.
   */
  async settle(stores: () => Store[], exchange: () => Promise<void>): Promise<{ hosts: number; returned: string[][] }> {
    let before: string[] | undefined
    for (let round = 0; ; round++) {
      await exchange()
      const [first, ...others] = await Promise.all(stores().map(contentsOf))
      const all = [before, ...others]
      if (all.every((other) => other?.join() === first!.join())) break
      if (round === 20)
        for (const other of all) assert.deepEqual(other, first, 'the devices never come to hold the same')
      before = first
    }
    const hosts = await stores()[0]!.listItems({ type: 'host' })
    const rules = await rulesOf({ store: stores()[0]!, clock: Date.now })
    const kept = new Set([...hosts.flatMap(wordsOf), ...rules.map(({ regex }) => regex)])
    assert.deepEqual([...this.#written.difference(kept).difference(this.#deleted)], [], 'edits were lost')
    const returned = hosts.filter((host) => !this.#restored.has(host.id) && this.#wasDeleted(host)).map(wordsOf)
    return { hosts: hosts.length, returned }
  }

  /** Whether a person who deleted the host had seen all of it. */
  #wasDeleted(host: Host): boolean {
    return this.#gone.some((gone) => gone.id === host.id && new Set(wordsOf(gone)).isSupersetOf(new Set(wordsOf(host))))
  }
}

const wordsOf = ({ notes, address }: Host): string[] => `${notes} ${address}`.match(/word\d+\./g) ?? []

async function rulesOf(context: Pick<ServiceContext, 'store' | 'clock'>) {
  return readSettings(await readStoredSettings(context)).keywordHighlight.rules
}

async function contentsOf(store: Store): Promise<string[]> {
  const items = await store.listItems()
  return items.map((item) => canonicalJson([item.id, item.revision, contentOf(item)])).toSorted()
}
