/*
 * Builds one naming function from all hosts, groups and identities and the visible vaults, and
 * reuses it across calls. A change to a host, group or identity discards it, and the next call
 * reads anew.
 */
import { type HostNames, hostNames } from '#core-model/hosts/host-names'
import { indexInSlices } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { visibleVaults } from '../vaults/vault-rules.ts'

const byId = <Item extends { id: string }>(items: readonly Item[]) => indexInSlices(items, ({ id }) => id)

/** Says what hosts are called among others, as windows do. */
export function hostNamer(entities: EntityService): (...host: Parameters<HostNames>) => Promise<string> {
  let names: Promise<HostNames> | undefined
  const forget = () => (names = undefined)
  const read = async () =>
    hostNames({
      hosts: await byId(await entities.listAll('host')),
      groups: await byId(await entities.listAll('group')),
      identities: await byId(await entities.listAll('identity')),
      vaults: await visibleVaults(entities.context),
    })
  entities.context.onChange(({ types }) => {
    if (types.some((type) => type === 'host' || type === 'group' || type === 'identity')) forget()
  })
  return async (host) => {
    // Keeps the promise rather than its result, so calls made during a read share it. A failed
    // read is forgotten, or its error would answer all later calls.
    names ??= read().catch((error: unknown) => {
      forget()
      throw error
    })
    return (await names)(host)
  }
}
