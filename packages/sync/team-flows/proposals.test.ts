/*
 * Tests the preview functions with a table of changes, and the whole proposal flow with real
 * devices. The table folds error, relaxation mark and changed paths into one string per row. The
 * second test puts a proxy between the server and two devices of the owner, to alter the list of
 * proposals that they get. Its steps build on each other: the first device must have read the real
 * proposal before another one appears under the same id, and before it is closed.
 */
import { expect, test } from 'vitest'
import type { ProposalOpInput } from '#core-model/account/team-views'
import { DAY_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { signTeamProposal, type TeamProposal } from '#crypto/statements/proposal'
import { crypto } from '../../../test/profile/profile.ts'
import {
  admin,
  commitment,
  type Edit,
  guest,
  member,
  owner,
  type Person,
  team,
  uuid,
  VAULT,
} from '../../../test/profile/team.ts'
import { signInAgain, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { createSignedTeam, join } from '../../../test/servers/signed-team.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { changeLines, isRelaxation, previewProposal, problemOf } from './proposal-preview.ts'
import { closeProposal, openProposals, proposeChange } from './proposals.ts'

/**
 * One day after the team's statement, so that a proposal made a day earlier is not older than the
 * statement.
 */
const NOW = team.issuedAt + DAY_MS
const KEYS_ONLY = { key: 'hosts.keysOnly', value: true, mode: 'locked' } as const
const NOT_ALLOWED = 'TEAM_PROPOSAL_NOT_ALLOWED'
const STALE = 'TEAM_PROPOSAL_STALE'
const NEW_VAULT = uuid(101)

const withKeysOnly: Edit = ({ policy }) => void policy.items.push({ ...KEYS_ONLY })
/**
 * The row with this edit expects a refusal, so access that ends exactly at NOW must already count
 * as over. The first entry has to be the admin's for this to work.
 */
const endAccess: Edit = ({ vaults }) => void (vaults[0]!.access[0]!.expiresAt = NOW)

// The expected change or error. A "!" marks a relaxation.
test.each<[ProposalOpInput, string, Person?, Edit?]>([
  [{ kind: 'members.invite', op: { userId: uuid(7), fp: owner.fp } }, 'members[7]'],
  [{ kind: 'members.invite', op: { userId: member.userId, fp: member.fp } }, STALE],
  [{ kind: 'members.invite', op: { userId: uuid(7), fp: owner.fp } }, NOT_ALLOWED, member],
  [{ kind: 'members.remove', op: { userId: member.userId } }, `members[3] removed[3] vaults[100]`],
  [{ kind: 'members.remove', op: { userId: uuid(7) } }, STALE],
  [{ kind: 'members.remove', op: { userId: admin.userId } }, NOT_ALLOWED],
  [{ kind: 'vaults.create', op: { vaultId: NEW_VAULT } }, 'vaults[101]'],
  [{ kind: 'vaults.create', op: { vaultId: VAULT } }, STALE],
  [{ kind: 'vaults.share', op: { vaultId: VAULT, userId: guest.userId, permission: 'view' } }, 'vaults[100]'],
  [{ kind: 'vaults.share', op: { vaultId: VAULT, userId: uuid(7), permission: 'view' } }, STALE],
  [{ kind: 'vaults.revoke', op: { vaultId: VAULT, userId: member.userId } }, 'vaults[100]'],
  [{ kind: 'vaults.revoke', op: { vaultId: VAULT, userId: guest.userId } }, STALE],
  [{ kind: 'vaults.rotate', op: { vaultId: VAULT } }, 'vaults[100]'],
  [{ kind: 'vaults.delete', op: { vaultId: VAULT } }, 'vaults[100] deletedVaults[100]'],
  [{ kind: 'vaults.delete', op: { vaultId: VAULT } }, NOT_ALLOWED, admin, endAccess],
  [{ kind: 'policies.set', op: KEYS_ONLY }, 'policy.items[hosts.keysOnly]'],
  [
    { kind: 'policies.set', op: { ...KEYS_ONLY, mode: 'default' } },
    '! policy.items[hosts.keysOnly]',
    admin,
    withKeysOnly,
  ],
  [{ kind: 'policies.remove', op: { key: KEYS_ONLY.key } }, '! policy.items[hosts.keysOnly]', admin, withKeysOnly],
  [{ kind: 'policies.remove', op: { key: KEYS_ONLY.key } }, STALE],
])('%j: %s', (change, outcome, { userId: proposer } = admin, before) => {
  // Edits write into the head, and all rows share `team`, so each row needs its own copy.
  const head = structuredClone(team)
  before?.(head)
  const proposal: TeamProposal = {
    v: 1,
    proposalId: commitment('p').slice(0, 22),
    teamId: head.teamId,
    proposer,
    baseEpoch: head.epoch,
    createdAt: NOW - DAY_MS,
    expiresAt: NOW + DAY_MS,
    ...change,
  }
  const next = previewProposal(head, proposal, NOW)
  const problem = problemOf(head, proposal, NOW, next)
  // Cuts the constant part out of the test ids: members[00000000-0000-4000-8000-000000000007]
  // becomes members[7].
  const paths = next && changeLines(head, next).map(({ path }) => path.replace(/0{8}-0000-4000-8000-0*/, ''))
  const mark = isRelaxation(head, proposal, NOW) ? ['!'] : []
  // A problem hides the mark and the paths, so a row that expects an error says nothing about the
  // relaxation.
  expect(problem ?? [...mark, ...(paths ?? [])].join(' ')).toBe(outcome)
  // Whatever the row's outcome, expiry is reported first, and from the very moment of `expiresAt`.
  expect(problemOf(head, proposal, proposal.expiresAt, next)).toBe('TEAM_PROPOSAL_EXPIRED')
})

test('the owner is asked about each proposal once, and only if a member has signed it', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben, 'admin')
  const proposer = await trustOf(server.url, ben)
  // Both devices belong to the owner and read through the proxy, while the proposer's device talks
  // to the server directly.
  const [first, second] = [await trustOf(proxy.url, ada), await trustOf(proxy.url, await signInAgain(server, ada))]
  for (const device of [proposer, first, second]) {
    await device.engine.syncNow()
    await device.read()
  }
  const { proposalId } = await proposeChange(proposer.get(), teamId, {
    kind: 'vaults.rotate',
    op: { vaultId: vault.id },
  })
  // Being allowed to propose is not enough to read the list this way: openProposals refuses
  // everybody but the owner.
  await expect(openProposals(proposer.get(), teamId)).rejects.toMatchObject({ code: 'FORBIDDEN' })

  // Fetched without the proxy, to have the proposal just as the server holds it.
  const { proposals } = await ada.api['teams.proposals.list']({ params: { id: teamId } })
  const [real] = proposals
  // The server lists a closed proposal again, and adds altered ones that nobody has signed.
  const forged = [
    { ...real!, proposalId: `${proposalId.slice(1)}A` },
    { ...real!, proposer: ada.userId },
    { ...real!, proposer: newId() },
  ]
  // The handler reads this variable at each request, so assigning to it later changes what the
  // devices are served.
  let listed = [...forged, real!]
  proxy.on('teams.proposals.list', async () => ({ status: 200, body: { proposals: listed } }))
  // The forgeries come first, and two of them carry the real id. The real proposal is still found
  // because verify remembers a body for an id only after the signature and the ids have been
  // checked.
  const [only, ...others] = await openProposals(first.get(), teamId)
  expect(others).toEqual([])
  const change = { kind: 'vaults.rotate', op: { vaultId: vault.id } }
  const view = { proposalId, teamId, proposer: ben.userId, change, relaxation: false, problem: null }
  expect(only!.view).toMatchObject({ ...view, changes: [{ path: `vaults[${vault.id}]` }] })

  // The second device has to read the proposal too before it is closed, for the last step of the
  // test.
  expect(await openProposals(second.get(), teamId)).toHaveLength(1)
  // The proposer has signed another one under the id that the person has read.
  const other: TeamProposal = { ...only!.proposal, kind: 'vaults.delete', op: { vaultId: vault.id } }
  // The signature is valid and the id matches, so only the body that the first device remembers
  // for this id can give the swap away.
  listed = [{ ...real!, ...signTeamProposal(crypto, other, ben.userKeys.signSk) }]
  expect(await openProposals(first.get(), teamId)).toEqual([])
  listed = [...forged, real!]
  await closeProposal(first.get(), only!.proposal, 'declined')
  // The first device syncs before the second, so that its note of the closed proposal can reach
  // the other one. The list still contains the proposal, so the notes alone must hide it.
  for (const { engine } of [first, second]) await engine.syncNow()
  for (const device of [first, second]) expect(await openProposals(device.get(), teamId)).toEqual([])
  // The person had it open on both devices.
  await closeProposal(second.get(), only!.proposal, 'accepted')
})
