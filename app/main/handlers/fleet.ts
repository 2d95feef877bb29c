/*
 * Connects the router's push and pull channels to the container's two file jobs. Starting a job
 * settles which hosts take part, through fleetHosts; a retry, cancel or forget refers to the job
 * by its id. A pull is also given the id of its sender, a push is not.
 */
import { internalError } from '#core-model/errors'
import { errorWithText } from '#core-model/error-text'
import type { TagRule } from '#core-model/hosts/hosts'
import { hostsForTagRule } from '#core-model/records/tags'
import type { VelmarchApp } from '#services/app'
import type { AppContainer } from '../container/container.ts'
import { newHostsFor } from '../fleet/new-hosts.ts'
import type { Router } from '../ipc/router.ts'

/** Copies one file to or from many hosts. */
export function registerFleetHandlers(router: Router, container: AppContainer): void {
  const { push, pull } = container.files

  router.handle('fleet.newHosts', (rule) => newHostsFor(container.app, rule))
  router.handle('push.start', async (input) =>
    push.start({ ...input, hostIds: await fleetHosts(container.app, input) }),
  )
  router.handle('push.retry', ({ pushId, hostIds }) => push.retry(pushId, hostIds))
  router.handle('push.cancel', ({ pushId }) => push.cancel(pushId))
  router.handle('push.list', () => push.list())

  router.handle('pull.start', async (input, { senderId }) => {
    // Throws unless this window has chosen the path in a save dialog, and does so before any host
    // is looked up.
    const zipPath = container.saveGrants.take(senderId, input.zipPath)
    return pull.start({ ...input, zipPath, hostIds: await fleetHosts(container.app, input) }, senderId)
  })
  router.handle('pull.retry', ({ pullId, hostIds }) => pull.retry(pullId, hostIds))
  router.handle('pull.cancel', ({ pullId }) => pull.cancel(pullId))
  router.handle('pull.forget', ({ pullId }) => pull.forget(pullId))
}

/** The given hosts, or those that match the tag rule, sorted by label. */
export async function fleetHosts(
  app: VelmarchApp,
  { hostIds, tagRule }: { hostIds?: string[]; tagRule?: TagRule },
): Promise<string[]> {
  // Given ids keep their order and are not checked here for duplicates or existence.
  if (hostIds && !tagRule) return hostIds
  // Reached with both or with neither.
  if (hostIds || !tagRule) throw internalError('VALIDATION', 'Name the hosts or a tag rule, not both')
  const tags = new Map((await app.entities.listAll('tag')).map((tag) => [tag.id, tag]))
  const hosts = hostsForTagRule(await app.entities.listAll('host'), tagRule, tags)
  // A rule without matches is an error, so no job starts with an empty list.
  if (hosts.length === 0) throw errorWithText('VALIDATION_noTagged')
  return hosts.sort((one, other) => one.label.localeCompare(other.label)).map(({ id }) => id)
}
