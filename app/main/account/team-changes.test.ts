import { expect, test } from 'vitest'
import { computer, credentials, hosts } from '../../../test/main/accounts.ts'
import type { TestContainer } from '../../../test/main/container.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { startAccountServer, type TestServer } from '../../../test/servers/account-server.ts'

/** A person at their own computer, with a new account. */
async function personAt(server: TestServer, name: string) {
  const main = await computer(`laptop of ${name}`).start()
  const { user } = await main.invoke('account.signup', { ...credentials(server.url, name), name })
  return { ...main, userId: user!.id, email: `${name}@example.com` }
}
type Person = Awaited<ReturnType<typeof personAt>>

async function joinTeam(owner: Person, teamId: string, person: Person) {
  const { token } = await owner.invoke('teams.invite', { teamId, email: person.email })
  await person.invoke('teams.accept', { token })
}

const save = ({ container }: TestContainer, vaultId: string, label: string) =>
  container.app.entities.save(hostIn({ id: vaultId }, { label }))

test('a team is made, shared and rotated; whoever was removed reads nothing new', async () => {
  const server = await startAccountServer()
  const [ada, ben, eve] = await Promise.all([personAt(server, 'ada'), personAt(server, 'ben'), personAt(server, 'eve')])
  const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
  const vault = (await ada.invoke('vaults.list')).find(({ name }) => name === 'Ops')!
  await save(ada, vault.id, 'web')
  for (const person of [ben, eve]) {
    await joinTeam(ada, teamId, person)
    await ada.invoke('teams.setVaultMember', { vaultId: vault.id, userId: person.userId, permission: 'edit' })
  }
  await ada.invoke('sync.now')
  for (const person of [ben, eve]) {
    await person.invoke('sync.now')
    await person.invoke('teams.acceptTeam', { teamId })
    expect(await hosts(person)).toEqual(['Ops: web, undefined'])
  }

  await ada.invoke('teams.removeMember', { teamId, userId: eve.userId, mode: 'convert' })
  expect(await ada.invoke('vaults.list')).toContainEqual(expect.objectContaining({ rotationRequired: true }))
  await ada.invoke('teams.rotate', { vaultId: vault.id })
  await save(ada, vault.id, 'new')
  for (const person of [ada, ben, eve]) await person.invoke('sync.now')
  expect(await hosts(ben)).toEqual(['Ops: new, undefined', 'Ops: web, undefined'])
  // On the server's word alone, a device deletes nothing of a team.
  expect(await hosts(eve)).toEqual(['Ops: web, undefined'])
  expect(await ada.invoke('vaults.list')).toContainEqual(
    expect.objectContaining({ id: vault.id, keyVersion: 2, rotationRequired: false }),
  )
})
