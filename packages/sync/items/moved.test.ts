/*
 * Checks that only deleted records whose content survives in another vault count as moved, with
 * near misses planned beside them.
 */
import { expect, test } from 'vitest'
import { copyEntities } from '#services/copy/copy'
import { openProfile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, identityIn, ruleFor, tagIn } from '../../../test/profile/records.ts'
import { movedAmong } from './moved.ts'

test('a deletion loses nothing if the whole record is in another vault', async () => {
  const { entities, personal, team, save, store, app } = await openProfile()
  const [tag, identity] = [tagIn(personal, 'web'), identityIn(personal, { password: 'secret' })]
  const folder = groupIn(personal, { config: { username: 'deploy' } })
  // Ids are not compared, so the copy may refer to other records, but sshPort must match.
  const host = hostIn(personal, {
    label: 'moved',
    parentGroupId: folder.id,
    tagIds: [tag.id],
    config: { identityId: identity.id, sshPort: 2222 },
  })
  const edited = hostIn(personal, { label: 'edited', notes: 'only here' })
  // The twin that is left shares the vault, so it does not count as a copy.
  const twins = [hostIn(personal, { label: 'twin' }), hostIn(personal, { label: 'twin' })]
  const moved = [host, ruleFor(host)]
  await save(tag, identity, folder, ...moved, edited, ...twins)
  const [, copyId] = await copyEntities(entities, { ids: [host.id, edited.id], targetVaultId: team.id })
  // The label still finds this copy, but its notes differ, so the edit would be lost.
  await save(hostIn(team, { id: copyId!, label: 'edited', notes: 'new' }))

  // Without movedTo, the tag cannot count: only hosts and rules are matched by name.
  const planned = [...moved, tag, edited, twins[0]!].map(({ id, type, vaultId }) => ({
    id,
    type,
    vaultId,
    revision: 1,
  }))
  expect(await movedAmong(store, planned)).toEqual(new Set(moved.map(({ id }) => id)))
  await app.close()
})
