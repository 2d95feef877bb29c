/*
 * Tests the life of team vaults against a running account server whose clock the tests move by
 * hand. People sign up, form a signed team and then act through their API clients, while amend
 * signs a changed statement. The tests check the interplay of the two: the server refuses what the
 * statement does not allow, and the statement's changes open, close or delete vaults. Each test
 * starts its own server, and within a test the steps build on one another.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '#core-model/expiry'
import { deletionOf, tombstoneOf } from '#crypto/checker/vaults'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { signUp, startAccountServer } from '../../test/servers/account-server.ts'
import {
  amend,
  codeOf,
  createSignedTeam,
  join,
  keysFor,
  newVault,
  read,
  save,
  share,
  stepUp,
  type TeamVault,
} from '../../test/servers/signed-team.ts'

/**
 * Builds an edit for amend that moves a vault from the kept list to the deleted one. The row is
 * looked up first, because the deletion entry is made from it after it has left the list. The
 * vault must be listed, or there is no row to work with.
 */
const signOut =
  ({ id }: TeamVault) =>
  (statement: TeamStatementV3) => {
    const { epoch, signedBy, issuedAt } = statement
    const row = statement.vaults.find(({ vaultId }) => vaultId === id)!
    statement.vaults = statement.vaults.filter((vault) => vault !== row)
    statement.deletedVaults.push(deletionOf(row, epoch, signedBy, issuedAt))
  }

test('a deleted vault can be restored for 30 days, without its previous access', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  const at = { params: { id: vault.id } }
  await join(ada, teamId, ben, 'admin')
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  await save(ben, vault, 'b2xk')
  // Neither can delete yet, for different reasons. Ben is not the owner, so he is told to propose
  // it. Ada is the owner, but the statement still lists the vault.
  expect(await codeOf(ben.api['vaults.delete'](at))).toBe('TEAM_PROPOSAL_REQUIRED')
  expect(await codeOf(ada.api['vaults.delete'](at))).toBe('TEAM_POLICY_SIGNED')
  // Signing the deletion needs a fresh proof of identity. The refused edit changed nothing, so the
  // same one is sent again after the step-up.
  expect(await codeOf(amend(ben, teamId, signOut(vault)))).toBe('STEP_UP_REQUIRED')
  await stepUp(ben)
  await amend(ben, teamId, signOut(vault))
  // The statement has already deleted the vault, so this call removes nothing and only returns the
  // date of the purge.
  const { purgeAfter } = await ben.api['vaults.delete'](at)
  expect(await codeOf(save(ben, vault, 'bmV3'))).toBe('NOT_FOUND')
  const deleted = () => ada.api['teams.vaults.deleted']({ params: { id: teamId } })
  expect(await deleted()).toMatchObject({ vaults: [{ vaultId: vault.id, deletedBy: ben.userId, purgeAfter }] })

  // With 29 of the 30 days gone, the sweep must leave the vault in place.
  server.advance(29 * DAY_MS)
  server.sweepOld()
  // The server restores the vault first, and the statement follows.
  await ada.api['vaults.restore']({ ...at, body: {} })
  await amend(ada, teamId, (statement) => {
    // splice(0) takes out every entry, so the list of deletions is empty afterwards.
    const [entry] = statement.deletedVaults.splice(0)
    if (!entry || 'purgedAt' in entry) throw new Error('the deletion is not signed')
    // Without the three deletion fields, the rest of the entry is a vault row again. Its access
    // list is emptied, so nobody regains access by the restore.
    const { epoch: _, signedBy: __, purgeAfter: ___, ...row } = entry
    statement.vaults.push({ ...row, access: [] })
  })
  // Ada still reads the item that Ben saved before the deletion, because she is the owner. Ben
  // needed an access entry and has none now.
  expect([await read(ada, vault), await read(ben, vault)]).toEqual([['b2xk'], []])

  await stepUp(ada)
  await amend(ada, teamId, signOut(vault))
  // Exactly 30 days are enough, since purgeVaults also takes a vault whose purge time is the
  // present moment.
  server.advance(30 * DAY_MS)
  server.sweepOld()
  expect(await deleted()).toEqual({ vaults: [] })
  await amend(ada, teamId, (statement) => {
    // The clock has moved on by 30 days, so the statement gets a current time, and the tombstones
    // are made with that same time.
    statement.issuedAt = server.now()
    statement.deletedVaults = statement.deletedVaults.map((entry) =>
      'purgedAt' in entry ? entry : tombstoneOf(entry, statement.issuedAt),
    )
  })
  const { body } = await newVault(ada, 'Again')
  const create = (id: string) => ada.api['vaults.create']({ body: { ...body, teamId, id } })
  // Both requests differ only in the id. The second one succeeds, which shows that the first was
  // refused for its used id and not for its keys or team.
  expect([await codeOf(create(vault.id)), await codeOf(create(body.id))]).toEqual(['CONFLICT', 'ok'])
})

test("a vault that a signer creates is open to the owner too, and expired access deletes the member's keys", async () => {
  const server = await startAccountServer()
  const [ada, ben, eve] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben'), signUp(server, 'eve')])
  const { teamId } = await createSignedTeam(ada)
  await join(ada, teamId, ben, 'admin')
  await join(ada, teamId, eve)
  // No key is sealed for Ada here, and a vault that its owner could not open is refused.
  const withoutOwner = await newVault(ben, 'Mine')
  expect(await codeOf(ben.api['vaults.create']({ body: { ...withoutOwner.body, teamId } }))).toBe('VALIDATION')
  const { vault, body } = await newVault(ben, 'Ours', [ada, eve])
  expect(await ben.api['vaults.create']({ body: { ...body, teamId } })).toMatchObject({ permission: 'edit' })
  // Eve's key was sent along too, but the server keeps only those of the maker and the owner until
  // a statement gives her access.
  expect([await keysFor(ada, vault.id, ben), await keysFor(eve, vault.id, ben)]).toEqual([vault.keys, []])

  const [commit] = [{ k: 1, c: 'a'.repeat(43) }]
  await amend(ben, teamId, ({ vaults }) =>
    vaults.push({
      vaultId: vault.id,
      keyVersion: 1,
      legacyThrough: 0,
      keyCommits: [commit],
      logging: false,
      access: [{ userId: ben.userId, permission: 'edit' }],
    }),
  )
  await share(ada, teamId, vault, { person: eve, permission: 'view', expiresAt: server.now() + DAY_MS })
  await save(ben, vault, 'b2xk')
  expect(await read(eve, vault)).toEqual(['b2xk'])
  // At the very moment of expiry the access is over, before any sweep has run.
  server.advance(DAY_MS)
  expect(await read(eve, vault)).toEqual([])
  // The sweep does the lasting part: it logs the expiry and marks the vault for a new key, because
  // Eve has known the present one.
  server.sweep()
  const listed = await ada.api['vaults.list']()
  expect(listed.find(({ id }) => id === vault.id)).toMatchObject({ rotationRequired: true })
  const { events } = await ada.api['teams.audit.get']({ params: { id: teamId }, query: { limit: 1 } })
  expect(events).toMatchObject([{ type: 'vault.access_expired', userId: eve.userId }])
})

test('nobody makes the list of vaults of others too long to be read', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { teamId } = await createSignedTeam(ada)
  const { body } = await newVault(ada, 'Servers')
  // The client would refuse to send it.
  const create = async (fields: Partial<typeof body>) => {
    const headers = { authorization: `Bearer ${ada.token}`, 'content-type': 'application/json' }
    const text = JSON.stringify({ ...body, teamId, ...fields })
    return (await fetch(`${server.url}/api/v1/vaults`, { method: 'POST', headers, body: text })).status
  }
  const long = 'A'.repeat(10_000)
  expect(await create({ encName: long })).toBe(400)
  expect(await create({ keys: body.keys.map((key) => ({ ...key, wrapped: long })) })).toBe(400)
  // The unchanged body is accepted, so the two refusals came from the long fields. They also left
  // nothing behind, or this id would be taken.
  expect(await create({})).toBe(200)
})
