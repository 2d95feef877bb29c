import type { TagRule } from '#core-model/hosts/hosts'
import { isSharedVault } from '#core-model/records/approvals'
import { hostsForTagRule } from '#core-model/records/tags'
import type { VelmarchApp } from '#services/app'
import { deviceMeta, type Review, review } from '#services/approvals/approvals'
import { profileDeps } from '../container/session-deps.ts'

/**
 * The hosts with these tags that somebody else has added, and that this device has never connected to. A person who runs
 * something on all of them may not know that there are more now.
 */
export async function newHostsFor(app: VelmarchApp, rule: TagRule): Promise<string[]> {
  const { entities, store, vaults } = app
  const shared = new Set((await vaults.list()).filter(isSharedVault).map(({ id }) => id))
  const tags = new Map((await entities.listAll('tag')).map((tag) => [tag.id, tag]))
  const hosts = hostsForTagRule(await entities.listAll('host'), rule, tags).filter(({ vaultId }) => shared.has(vaultId))
  const me = await profileDeps(() => app).people.me()
  const reviews = await Promise.all(hosts.map((host) => review(deviceMeta(store), host.id, {}, [host])))
  const isNew = ({ approved, foreign }: Review) =>
    !approved && foreign?.updatedBy !== undefined && foreign.updatedBy !== me
  return hosts.filter((_, at) => isNew(reviews[at]!)).map(({ id }) => id)
}
