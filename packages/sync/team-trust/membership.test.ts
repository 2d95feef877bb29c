/*
 * Plays out what a team member's device believes when the server, or a proxy in front of it,
 * answers differently from what the team has signed. The scenarios share one pattern: Ada creates
 * a signed team, other people join and get access to a vault, and a device accepts the team. Then
 * an answer, a key or a clock changes, and `markVaultsStale` followed by `syncNow` makes the
 * device read again. The results are compared in several places, because they can differ: the
 * team's view, the vault's gate, the session's key ring and the stored items.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { VaultKeyWire } from '#contract/api/vaults'
import { toB64U } from '#core-model/bytes'
import { DAY_MS, HOUR_MS } from '#core-model/expiry'
import { hostIn } from '../../../test/profile/records.ts'
import { signUp, startAccountServer, withNewKeys } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import {
  amend,
  createSignedTeam,
  fingerprintOf,
  join as joinTeam,
  sealedFor,
  share,
} from '../../../test/servers/signed-team.ts'
import { accept, deviceOf, sync } from '../../../test/servers/synced-device.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { watchLog } from '../../../test/system/log.ts'
import { shareVault } from '../team-flows/sharing.ts'
import { acceptMemberKey, acceptOwnerKeyChange, acceptVault, compareOwnerKeyAgain, keepOwnerKey } from './decisions.ts'
import { draftDeleteVault } from './drafts.ts'
import { nextEnd } from './gate.ts'

test('a member accepts a team and receives its hosts, which disappear when the access expires, even offline', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await joinTeam(ada, teamId, ben)
  // The access ends one hour after this moment. The member's clock and the server's clock are
  // later moved past it separately, to show what each of them causes.
  const expiresAt = Date.now() + HOUR_MS
  await share(ada, teamId, vault, { person: ben, permission: 'view', expiresAt })
  const owner = await deviceOf(server.url, ada)
  await sync(owner)
  // This device does not know who created the vault.
  expect(await owner.engine.teamTrust()).toMatchObject([{ state: 'trusted', pendingVaults: [{ name: 'Servers' }] }])
  await owner.engine.decide((trust) => acceptVault(trust, vault.id))
  await owner.store.putItem(hostIn(vault, { label: 'web' }))
  await sync(owner)

  let ahead = 0
  // The function reads `ahead` at each call, so a later assignment moves the clock of a device
  // that was created with it.
  const clock = () => Date.now() + ahead
  // Both of Ben's devices open this file. The second one therefore starts with what the first has
  // stored, like an application that is started again.
  const path = join(temporaryFolder(), 'profile.db')
  const member = await deviceOf(proxy.url, ben, { clock, path })
  expect(await member.engine.syncNow()).toMatchObject({ errors: [] })
  // The sync has no errors, and still no host is stored: before the person accepts the owner, the
  // team is only `pending`.
  expect(await member.store.listItems({ type: 'host' })).toEqual([])
  expect(await member.engine.teamTrust()).toMatchObject([{ teamId, state: 'pending', name: 'Ops', secured: true }])
  await accept(member.engine, teamId)
  expect((await member.store.listItems({ type: 'host' })).map(({ label }) => label)).toEqual(['web'])
  expect(await member.store.listVaults()).toContainEqual(
    expect.objectContaining({ id: vault.id, permission: 'view', name: 'Servers' }),
  )
  expect(await member.engine.teamTrust()).toMatchObject([{ state: 'trusted', pendingVaults: [] }])

  expect(nextEnd(member.engine.trust)).toBe(expiresAt)
  // Only the list of vaults is changed. The signed statement still grants Ben the access, and from
  // this contradiction the device concludes that the vault is withheld.
  proxy.on('vaults.list', async (_, forward) => {
    const answer = await forward()
    return { ...answer, body: answer.body.filter(({ id }) => id !== vault.id) }
  })
  member.engine.markVaultsStale()
  expect(await member.engine.syncNow()).toMatchObject({ errors: ['TEAM_VAULT_WITHHELD'] })
  // Hiding the vault does not extend the access.
  expect(nextEnd(member.engine.trust)).toBe(expiresAt)
  // Here there is no answer at all, instead of one that lacks the vault. The device reports
  // `NETWORK` and not `TEAM_VAULT_WITHHELD`.
  const restore = proxy.on('vaults.list', async () => undefined)
  member.engine.markVaultsStale()
  expect(await member.engine.syncNow()).toMatchObject({ errors: ['NETWORK'] })
  // The result of the last refresh remains valid.
  expect(nextEnd(member.engine.trust)).toBe(expiresAt)
  await member.close()

  // If the access was given at 12:00, it ends at 13:00. With the added hour the device's clock
  // shows at least 13:00, while the server's clock still shows a time before the end.
  ahead = HOUR_MS
  const later = await deviceOf(proxy.url, ben, { clock, path })
  // Returns the ids of the vaults that are marked as held, and skips those that are open as usual.
  const heldVaults = async () => (await later.store.listVaults()).flatMap(({ id, held }) => (held ? id : []))
  // The list of vaults still gets no answer, so the device has to notice the end of the access
  // from its stored data. This happens in the background, hence the polling.
  later.engine.start()
  await expect.poll(heldVaults).toEqual([vault.id])
  restore()
  later.engine.markVaultsStale()
  await later.engine.syncNow()
  // The device's own clock hides the vault but deletes nothing: the host is still stored after a
  // sync.
  expect(await later.store.listItems({ type: 'host' })).toHaveLength(1)
  // Now the server's time passes the end as well, and the next sync removes the host.
  server.advance(HOUR_MS)
  later.engine.markVaultsStale()
  await later.engine.syncNow()
  expect(await later.store.listItems({ type: 'host' })).toEqual([])
})

test("an owner's new key is not trusted until the person has compared it", async () => {
  watchLog()
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await joinTeam(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  const { engine } = await deviceOf(server.url, ben)
  await accept(engine, teamId)
  // A function, because the gate has to be asked again after each decision.
  const gate = () => engine.trust.vaults.gate(vault.id)
  expect(gate()).toMatchObject({ kind: 'open', mode: 'signed' })

  const anew = withNewKeys(server, ada)
  const presented = fingerprintOf(anew)
  await amend(anew, teamId, ({ members }) => void (members.find(({ role }) => role === 'owner')!.fp = presented))
  // The new name is signed with the new key only. The name that the device shows thus tells which
  // statement it relies on: `Ops` is from before the key change, `Operations` from after it.
  await amend(anew, teamId, (statement) => void (statement.name = 'Operations'))
  engine.markVaultsStale()
  await engine.syncNow()
  const keyChange = { userId: ada.userId, fingerprint: presented }
  expect(await engine.teamTrust()).toMatchObject([{ state: 'blocked', name: 'Ops', keyChange }])
  expect(gate()).toEqual({ kind: 'closed', code: 'MEMBER_KEY_CHANGED' })
  // The usual acceptance of a team must not pass over a changed owner key. That takes a decision
  // of its own.
  await expect(accept(engine, teamId)).rejects.toMatchObject({ code: 'MEMBER_KEY_CHANGED' })

  // Keeping the old key opens the vault again on the basis of the last statement signed with it.
  // The name stays `Ops`, and the problem remains visible, since the newer statements are still
  // not accepted.
  await engine.decide((trust) => keepOwnerKey(trust, teamId))
  const keptOldKey = { fingerprint: presented }
  const problem = { code: 'MEMBER_KEY_CHANGED' }
  expect(await engine.teamTrust()).toMatchObject([
    { state: 'trusted', name: 'Ops', keyChange: null, keptOldKey, problem },
  ])
  expect(gate()).toMatchObject({ kind: 'open' })
  // Takes back the decision to keep the old key, so that the team is blocked again and the new key
  // can be accepted.
  await engine.decide((trust) => compareOwnerKeyAgain(trust, teamId, presented))
  expect(await engine.teamTrust()).toMatchObject([{ state: 'blocked', keyChange }])

  // The decision has to name the fingerprint that was presented. Ada's former one is refused, so a
  // comparison with another key cannot approve this one.
  const other = engine.decide((trust) => acceptOwnerKeyChange(trust, teamId, fingerprintOf(ada)))
  await expect(other).rejects.toMatchObject({ code: 'MEMBER_KEY_CHANGED' })
  // With the right fingerprint the device catches up with both statements signed since, and the
  // name changes to `Operations`.
  await engine.decide((trust) => acceptOwnerKeyChange(trust, teamId, presented))
  expect(await engine.teamTrust()).toMatchObject([
    { state: 'trusted', name: 'Operations', keyChange: null, problem: null, owner: { verified: 'yes' } },
  ])
  expect(gate()).toMatchObject({ kind: 'open' })
})

test('a vault key is valid only if the team has signed it, whoever sealed it and whatever was stored before', async () => {
  const log = watchLog()
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await joinTeam(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  // The owner herself seals this envelope for Ben, so its sender is right. Only the key inside
  // differs from the one that the team has signed.
  const [forged] = await sealedFor(ada, { id: vault.id, keys: [new Uint8Array(32)] }, ben)
  const restore = proxy.on('vaults.list', async (_, forward) => {
    const answer = await forward()
    for (const each of answer.body) if (each.id === vault.id) each.keys = [forged!]
    return answer
  })
  const { engine, session } = await deviceOf(proxy.url, ben)
  await accept(engine, teamId)
  expect((await session.ring(vault.id)).size).toBe(0)
  // The same vault is reported twice: the envelope from Ada is wrong, and therefore version 1 of
  // the key is missing.
  const badEnvelopes = [{ vaultId: vault.id, k: 1, senderId: ada.userId }]
  const keyMissing = [{ vaultId: vault.id, k: 1 }]
  expect(await engine.teamTrust()).toMatchObject([{ badEnvelopes, keyMissing }])

  // As if an earlier version of the application had accepted it.
  await session.putVaultKey(vault.id, 1, new Uint8Array(32))
  restore()
  engine.markVaultsStale()
  await engine.syncNow()
  expect(log.map(({ msg }) => msg)).toContain('a held team vault key does not match its signed commitment; dropped')
  // The key that was put there by hand had the same version, 1. It must not keep its place just
  // because it was there first.
  expect((await session.ring(vault.id)).get(1)).toEqual(vault.keys[0])
  const [view] = await engine.teamTrust()
  // Once nothing is missing, the property is absent, not an empty list.
  expect(view).not.toHaveProperty('keyMissing')
})

test('after a reset, a member reports no wrong envelopes, and regains the vault once the owner accepts the new key', async () => {
  watchLog()
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await joinTeam(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  const owner = await trustOf(server.url, ada)
  // This owner is set up without a sync engine, so the test puts in the vault's key that is shared
  // again below.
  await owner.session.putVaultKey(vault.id, 1, vault.keys[0]!)
  await owner.read()

  // Ben keeps his account but has new keys. What was sealed for his former keys can't be opened
  // with these.
  const anew = withNewKeys(server, ben)
  const { engine, session } = await deviceOf(server.url, anew)
  await accept(engine, teamId)
  const [view] = await engine.teamTrust()
  expect(view).toMatchObject({ keyMissing: [{ vaultId: vault.id, k: 1 }] })
  // An envelope for the former keys counts as a missing key, not as a wrong envelope. Otherwise
  // each reset would make the owner look like the sender of bad keys.
  expect(view).not.toHaveProperty('badEnvelopes')
  // Called twice: it is refused while the owner has not accepted Ben's new key, and succeeds
  // afterwards.
  const giveAgain = () =>
    shareVault(owner.get(), vault.id, { userId: ben.userId, permission: 'edit', expiresAt: 'keep' })
  await expect(giveAgain()).rejects.toMatchObject({ code: 'MEMBER_KEY_CHANGED' })
  await acceptMemberKey(owner.get(), teamId, ben.userId, fingerprintOf(anew))
  await giveAgain()
  engine.markVaultsStale()
  expect(await engine.syncNow()).toMatchObject({ errors: [] })
  expect((await session.ring(vault.id)).get(1)).toEqual(vault.keys[0])
})

test("if a signed statement cannot be verified, the server's data does not replace it", async () => {
  watchLog()
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await joinTeam(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  const restore = proxy.on('teams.statements.list', async (_, forward) => {
    const answer = await forward()
    const { anchor, statements } = answer.body
    // The contents stay as they were and only the signatures are replaced. The anchor can be
    // absent, hence the check.
    for (const each of [anchor, ...statements]) if (each) each.signature = toB64U(new Uint8Array(64))
    return answer
  })
  const { engine, session } = await deviceOf(proxy.url, ben)
  await accept(engine, teamId)
  const problem = { code: 'CRYPTO_BAD_SIGNATURE' }
  expect(await engine.teamTrust()).toMatchObject([{ state: 'blocked', secured: false, problem }])
  // The team's view names the cause, `CRYPTO_BAD_SIGNATURE`. The gate gives another code, because
  // for the vault it matters that no valid statement is there. It does not fall back to the mode
  // for servers without statements.
  expect(engine.trust.vaults.gate(vault.id)).toEqual({ kind: 'closed', code: 'TEAM_STATEMENTS_WITHHELD' })
  expect((await session.ring(vault.id)).size).toBe(0)
  restore()
  engine.markVaultsStale()
  await engine.syncNow()
  // The person has to accept the owner whom the signed statement names.
  expect(await engine.teamTrust()).toMatchObject([{ state: 'pending', secured: true, problem: null }])
})

test('a vault that the server no longer lists stays closed until a signed statement removes it', async () => {
  watchLog()
  const lost: string[] = []
  // Collects the ids of the vaults whose access is reported as lost, so that the end of the test
  // can check when and how often this happened.
  const vaultAccessLost = async (id: string) => void lost.push(id)
  const guard = { snapshot: async () => {}, vaultAccessLost, vaultAccessEnded: () => {} }
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await joinTeam(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  const { engine, store, session } = await deviceOf(proxy.url, ben, { guard })
  await accept(engine, teamId)
  await store.putItem(hostIn(vault))

  // This handler stays in place until the end. The list of vaults is the same before and after
  // Ada's change, so only her signed statement can make the difference.
  proxy.on('vaults.list', async (_, forward) => {
    const answer = await forward()
    return { ...answer, body: answer.body.filter(({ id }) => id !== vault.id) }
  })
  engine.markVaultsStale()
  expect(await engine.syncNow()).toMatchObject({ errors: ['TEAM_VAULT_WITHHELD'] })
  expect(await store.listItems({ type: 'host' })).toHaveLength(1)

  // Ada signs that nobody has been given access to the vault. From then on its absence from the
  // list is expected, and the device deletes the hosts and the key.
  await amend(ada, teamId, ({ vaults }) => void (vaults[0]!.access = []))
  engine.markVaultsStale()
  await engine.syncNow()
  expect(await store.listItems({ type: 'host', vaultId: vault.id })).toEqual([])
  expect((await session.ring(vault.id)).size).toBe(0)
  // A single entry shows that the loss was reported once, for the signed removal, and not earlier
  // when the vault was merely missing from the list.
  expect(lost).toEqual([vault.id])
})

test('on an older server a team opens with the owner whom the person accepted, and continues once it has statements', async () => {
  watchLog()
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const people = await Promise.all(['ada', 'ben', 'eve'].map((name) => signUp(server, name)))
  const [ada, ben, eve] = [people[0]!, people[1]!, people[2]!]
  const { teamId, vault } = await createSignedTeam(ada)
  await joinTeam(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  // This is how a server answers that does not know the route. The device then treats the team as
  // one without statements, in contrast to statements that fail the check.
  const restore = proxy.on('teams.statements.list', async () => ({
    status: 404,
    body: { code: 'NOT_FOUND', message: 'No such route' },
  }))
  // Eve has an account but is not in the team. The variable can be reassigned because the handler
  // below reads it for each answer, so that the next sync gets the changed envelope.
  let [forged] = (await sealedFor(eve, vault, ben)) as [VaultKeyWire]
  const honest = proxy.on('vaults.list', async (_, forward) => {
    const answer = await forward()
    for (const each of answer.body) if (each.id === vault.id) each.keys = [forged]
    return answer
  })
  const { engine, session } = await deviceOf(proxy.url, ben)
  await accept(engine, teamId)
  // Without statements the gate relies on the owner whom Ben accepted. It is open, but the vault
  // stays closed in the session, because the key was sealed by Eve and not by that owner.
  expect(engine.trust.vaults.gate(vault.id)).toEqual({ kind: 'open', mode: 'legacy', ownerId: ada.userId })
  expect(session.closedVaults.get(vault.id)).toBe('TEAM_KEY_UNVERIFIED')
  // An envelope without a signature is reported as an error of the sync. It must not pass as one
  // from the owner.
  forged = { ...forged, signature: null }
  engine.markVaultsStale()
  expect(await engine.syncNow()).toMatchObject({ errors: ['CRYPTO_BAD_SIGNATURE'] })
  honest()
  engine.markVaultsStale()
  expect(await engine.syncNow()).toMatchObject({ errors: [] })
  expect((await session.ring(vault.id)).get(1)).toEqual(vault.keys[0])

  // The statements are now available, and the team changes from `legacy` to `signed` without
  // another question to Ben, who has accepted the same owner before.
  restore()
  engine.markVaultsStale()
  expect(await engine.syncNow()).toMatchObject({ errors: [] })
  expect(await engine.teamTrust()).toMatchObject([{ state: 'trusted', secured: true, pendingVaults: [] }])
  expect(engine.trust.vaults.gate(vault.id)).toMatchObject({ kind: 'open', mode: 'signed' })
})

test("the owner's device keeps a hidden copy of a vault for a month after another signer deletes it; members lose it at once", async () => {
  watchLog()
  const server = await startAccountServer()
  const [ada, ben, eve] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben'), signUp(server, 'eve')])
  const { teamId, vault } = await createSignedTeam(ada)
  // Ben joins as an admin, since the deletion below has to be signed by someone other than the
  // owner.
  await joinTeam(ada, teamId, ben, 'admin')
  await joinTeam(ada, teamId, eve)
  for (const person of [ben, eve]) await share(ada, teamId, vault, { person, permission: 'edit' })
  let ahead = 0
  const owner = await deviceOf(server.url, ada, { clock: () => Date.now() + ahead })
  const member = await deviceOf(server.url, eve)
  await sync(owner)
  await owner.engine.decide((trust) => acceptVault(trust, vault.id))
  await accept(member.engine, teamId)
  // Tells three cases apart: `[undefined]` is a vault in normal use, `['deleted']` a hidden copy,
  // and `[]` a vault that is no longer stored.
  const held = async ({ store }: typeof owner) =>
    (await store.listVaults()).flatMap((row) => (row.id === vault.id ? [row.held] : []))
  expect([await held(owner), await held(member)]).toEqual([[undefined], [undefined]])

  await ben.api['auth.stepUp']({ body: { authKey: ben.authKey } })
  await amend(ben, teamId, (statement) => draftDeleteVault(statement, vault.id))
  for (const { engine } of [owner, member]) {
    engine.markVaultsStale()
    await engine.syncNow()
  }
  expect([await held(owner), await held(member)]).toEqual([['deleted'], []])
  const copy = { vaultId: vault.id, deletedBy: ben.userId, name: 'Servers' }
  expect(await owner.engine.teamTrust()).toMatchObject([{ deletedCopies: [copy] }])
  // A clock that has just jumped is not believed before the next day.
  for (const [days, left] of [
    [31, ['deleted']],
    [32, []],
  ] as const) {
    // Both rounds use the same device. In the first its clock jumps by 31 days and the copy stays;
    // in the second it is one day further, and the copy is removed.
    ahead = days * DAY_MS
    owner.engine.markVaultsStale()
    await owner.engine.syncNow()
    expect(await held(owner)).toEqual(left)
  }
})
