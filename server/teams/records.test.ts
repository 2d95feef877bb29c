/*
 * Tests a team's proposals, device reports, audit log, digest mails and deletion through the API
 * of an account server that each test starts for itself. Ada owns the team, ben joins it, and a
 * refused call is compared by the error code that codeOf takes from it. Tests jump ahead with
 * server.advance and start periodic work with sweep or sweepOld, so the order of these calls
 * decides what has expired and what is mailed.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '#core-model/expiry'
import { toB64U } from '#core-model/bytes'
import { createSodiumProvider } from '#crypto/sodium'
import { signPolicyAttestation } from '#crypto/statements/attestation'
import { signTeamProposal } from '#crypto/statements/proposal'
import { serverFetch } from '#sync/client/server-fetch'
import { type Person, signUp, startAccountServer } from '../../test/servers/account-server.ts'
import { startMailServer } from '../../test/servers/mail-server.ts'
import { codeOf, createSignedTeam, join, save } from '../../test/servers/signed-team.ts'

const crypto = await createSodiumProvider()

test('members propose changes to the owner, and devices report what they apply', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  const at = { params: { id: teamId } }
  // The person passed in only supplies the signing key. The request goes through ben's session and
  // names ben as proposer unless the changes say otherwise, so each part can be made wrong on its
  // own.
  const propose = ({ userKeys }: Person, changes = {}) => {
    const proposalId = toB64U(crypto.randomBytes(16))
    const createdAt = Date.now()
    const proposal = {
      v: 1 as const,
      proposalId,
      teamId,
      proposer: ben.userId,
      baseEpoch: 3,
      createdAt,
      expiresAt: createdAt + DAY_MS,
      kind: 'vaults.rotate' as const,
      op: { vaultId: vault.id },
      ...changes,
    }
    return ben.api['teams.proposals.post']({ ...at, body: signTeamProposal(crypto, proposal, userKeys.signSk) })
  }
  // First ada's signature under ben's name, then ben's signature under ada's name. The signer, the
  // proposer and the session have to be the same person.
  expect(await codeOf(propose(ada))).toBe('VALIDATION')
  expect(await codeOf(propose(ben, { proposer: ada.userId }))).toBe('VALIDATION')
  const odd = { body: 'A', signature: 'A' }
  expect(await codeOf(ben.api['teams.proposals.post']({ ...at, body: odd }))).toBe('VALIDATION')
  const { proposalId } = await propose(ben)
  await propose(ben, { kind: 'members.remove', op: { userId: ada.userId } })
  const open = async () => (await ada.api['teams.proposals.list'](at)).proposals.map((proposal) => proposal.proposalId)
  expect(await open()).toEqual([proposalId, expect.any(String)])
  const resolve = () =>
    ada.api['teams.proposals.resolve']({ params: { id: teamId, proposalId }, body: { outcome: 'declined' } })
  // The calls run one after the other. The first settles the proposal, so the second finds nothing
  // open to decide.
  expect([await codeOf(resolve()), await codeOf(resolve())]).toEqual(['ok', 'CONFLICT'])
  // A declined proposal is reported back to the member who made it, while the owner who declined
  // it gets an empty list.
  const declined = async ({ api }: Person) => (await api['teams.get'](at)).declinedProposals
  expect([await declined(ben), await declined(ada)]).toEqual([[proposalId], []])
  const share = { vaultId: vault.id, userId: ben.userId }
  await propose(ben, { kind: 'vaults.share', op: { ...share, permission: 'view' } })
  const latest = await propose(ben, { kind: 'vaults.share', op: { ...share, permission: 'edit' } })
  // Three proposals were sent besides the declined one, but two are listed: the second share is
  // for the same vault and member as the first and takes its place, although the permission
  // differs.
  expect(await open()).toEqual([expect.any(String), latest.proposalId])
  // Each proposal expires one day after it was created, so this jump reaches the end of all that
  // are still open.
  server.advance(DAY_MS)
  expect(await open()).toEqual([])

  // Ben signs each report with his own key. Only the device and the epoch vary, and the epoch also
  // serves as the time, so a report for epoch 3 counts as later than one for epoch 2.
  const attest = (deviceId: string, epoch: number) => {
    const attestation = {
      v: 1 as const,
      teamId,
      userId: ben.userId,
      deviceId,
      epoch,
      statementHash: 'a'.repeat(64),
      catalogue: 1,
      policyHash: 'a'.repeat(64),
      appVersion: '1.0.0',
      platform: 'desktop' as const,
      at: epoch,
      applied: {},
      gates: {},
      serverMismatch: false,
      ownerVerified: true,
      unverifiedMembers: 0,
    }
    return ben.api['teams.attestations.post']({
      ...at,
      body: signPolicyAttestation(crypto, attestation, ben.userKeys.signSk),
    })
  }
  // The signature is valid here, but the device belongs to ada. Members can report only for
  // devices of their own.
  expect(await codeOf(attest(ada.device.id, 3))).toBe('VALIDATION')
  await attest(ben.device.id, 2)
  await attest(ben.device.id, 3)
  const { attestations } = await ada.api['teams.attestations.list'](at)
  // Two reports from one device leave a single entry. toMatchObject also compares the length of
  // arrays, so a second row would fail here.
  expect(attestations).toMatchObject([{ userId: ben.userId, deviceId: ben.device.id }])
  expect(await ada.api['teams.reportData.get'](at)).toMatchObject({
    members: [{ signInFactor: 'password' }, { userId: ben.userId }],
    devices: [{ appVersion: '1.0.0' }, { deviceId: ben.device.id }],
    statements: [{ epoch: 1 }, { epoch: 2 }, { epoch: 3, signerId: ada.userId }],
  })
})

test('the audit log calls people what they were called then, and says what was changed of a name or a team', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  await ben.api['account.patch']({ body: { name: 'ada' } })
  // Setting the same name again changes nothing and must not be logged. The list below would
  // otherwise hold two renames.
  await ben.api['account.patch']({ body: { name: 'ada' } })
  await ada.api['teams.update']({ params: { id: teamId }, body: { require2fa: false } })
  const { events } = await ada.api['teams.audit.get']({ params: { id: teamId }, query: {} })
  const [from, to] = ['ben (ben@example.com)', 'ada (ben@example.com)']
  // The newest event comes first. The older one still shows the name ben had when he joined,
  // although he is called ada by the time the log is read.
  expect(events.filter(({ userId }) => userId === ben.userId)).toMatchObject([
    { type: 'account.renamed', meta: { from, to } },
    { type: 'member.added', actorName: from },
  ])
  expect(events).toContainEqual(expect.objectContaining({ type: 'invite.created', meta: { email: ben.email } }))
  expect(events).toContainEqual(expect.objectContaining({ type: 'team.updated', meta: { require2fa: false } }))
})

test('the audit log is read backwards, exported forwards, and mailed as a digest', async () => {
  const { mails, smtp } = await startMailServer()
  const server = await startAccountServer({ mail: { smtp, from: 'velmarch@example.com' } })
  // The plus sign ends up at the start of ben's address, which the CSV export further down has to
  // defuse.
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, '+ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  // Mail arrives asynchronously. Waiting for the invitation makes it the first in the list, and
  // the last check of this test relies on that position.
  await expect.poll(() => mails).toEqual([expect.stringContaining('/invite/')])
  await save(ada, vault, 'b2xk')
  const page = (before?: string) =>
    ada.api['teams.audit.get']({ params: { id: teamId }, query: { limit: 2, ...(before && { before }) } })
  const { events } = await page()
  expect(events).toMatchObject([{ type: 'item.changed', meta: { itemType: 'host' } }, { type: 'team.statement' }])
  // The cursor is the id of the last event on the page before, and that event is not repeated. The
  // next older one is ben's joining.
  expect((await page(events[1]!.id)).events[0]).toMatchObject({ type: 'member.added', userId: ben.userId })

  // An export is text and not JSON, so it is fetched directly with ada's token. An empty one
  // becomes a list with one empty string, because splitting an empty text gives that.
  const exported = async (query: string) => {
    const headers = { authorization: `Bearer ${ada.token}` }
    const answer = await serverFetch(server.url)(`/api/v1/teams/${teamId}/audit/export?${query}`, { headers })
    return (await answer.text()).trimEnd().split(/\r?\n/)
  }
  // The oldest event comes first here, the reverse of the paged log, and the types that were not
  // asked for are left out.
  const lines = await exported('format=ndjson&types=team.created,item.changed')
  expect(lines.map((line) => JSON.parse(line))).toMatchObject([
    { type: 'team.created', actor: 'ada@example.com' },
    { type: 'item.changed', meta: { action: 'created' } },
  ])
  // A spreadsheet would run the address as a formula.
  expect((await exported('types=member.added'))[1]).toContain(`"member.added","'+ben@example.com"`)
  expect(await exported(`format=ndjson&from=${server.now() + DAY_MS}`)).toEqual([''])

  const digest = () => ada.api['teams.digest.get']({ params: { id: teamId } })
  const setDigest = (frequency: 'off' | 'daily') =>
    ada.api['teams.digest.put']({ params: { id: teamId }, body: { frequency } })
  await setDigest('daily')
  server.sweep()
  // The sweep does not wait for the mail. Without this poll, the next sweep could run before the
  // first digest is recorded as sent.
  await expect.poll(async () => (await digest()).lastSentAt).not.toBeNull()
  // No day has passed since the last digest, so this sweep must not send another. An extra mail
  // would shift the positions that the last check counts on.
  server.sweep()
  await save(ada, vault, 'bmV3')
  server.advance(DAY_MS)
  server.sweep()
  // One digest reports the first saved host, and the one a day later reports the second.
  await expect.poll(() => mails.filter((mail) => mail.includes(', ada: host created'))).toHaveLength(2)

  await setDigest('off')
  // Two hosts are saved while the digest is off: one is 30 days old when it is turned on again,
  // the other is new.
  for (const days of [30, 0]) {
    await save(ada, vault, 'bGF0ZXI')
    server.advance(days * DAY_MS)
  }
  await setDigest('daily')
  server.sweep()
  // The first three mails are the invitation and two digests. The fourth mentions a created host
  // once, so the change from 30 days ago is not caught up on.
  await expect.poll(() => mails.slice(3).map((mail) => mail.match(/host created/g)?.length)).toEqual([1])
})

test('a team is deleted with all its data once the owner types its name', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  const remove = (name: string) => codeOf(ada.api['teams.delete']({ params: { id: teamId }, body: { name } }))
  // The name must match exactly, including its capital letter.
  expect([await remove('ops'), await remove('Ops')]).toEqual(['VALIDATION', 'ok'])
  expect((await ada.api['vaults.list']()).map(({ id }) => id)).not.toContain(vault.id)
  // Ben can no longer open the team but is still told that it was deleted, and that somebody else
  // did it.
  expect(await ben.api['teams.deleted']()).toMatchObject({ teams: [{ id: teamId, name: 'Ops', byYou: false }] })
  // The notice is kept for a limited time. After 91 days the sweep of old data has dropped it.
  server.advance(91 * DAY_MS)
  server.sweepOld()
  expect(await ben.api['teams.deleted']()).toEqual({ teams: [] })
})
