/*
 * Runs one team through a signed history, then lets a proxy falsify the server's report data and
 * checks the rows of each table it names. The owner's device talks to the server through the
 * proxy, while Eve's device connects directly. The order of the signed changes matters, because
 * the expected epochs, checkpoint and tail counts follow from it. The last part covers a failing
 * statement list and a selection of reports.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '#core-model/expiry'
import { REPORT_COLUMNS, REPORT_IDS, type ReportId } from '#core-model/account/team-reports'
import { signUp, startAccountServer } from '../../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../../test/servers/hostile-proxy.ts'
import { amend, createSignedTeam, join, share, stepUp } from '../../../../test/servers/signed-team.ts'
import { trustOf } from '../../../../test/servers/trusting-device.ts'
import { sendAttestations } from '../../team-trust/attest.ts'
import { teamReports } from './reports.ts'

test('the reports compare verified data with what the server and the devices claim', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben, eve] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben'), signUp(server, 'eve')])
  const { teamId, vault } = await createSignedTeam(ada)
  const owner = await trustOf(proxy.url, ada)
  await owner.read()
  // A user id is not the id of a team with a verified head, so the call fails before it asks for
  // report data.
  await expect(teamReports(owner.get(), ben.userId)).rejects.toMatchObject({ code: 'VALIDATION' })
  await join(ada, teamId, ben, 'admin')
  await join(ada, teamId, eve)
  // Ten days lies within the limit of 30 set below. Ben's share has no end, which is what puts him
  // past the maximum.
  const expiresAt = Date.now() + 10 * DAY_MS
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  await share(ada, teamId, vault, { person: eve, permission: 'view', expiresAt })
  await amend(ada, teamId, ({ policy }) => {
    policy.items = [
      { key: 'grants.maxDays', value: 30, mode: 'locked' },
      { key: 'lock.required', value: true, mode: 'locked' },
    ]
  })
  await owner.read()
  await stepUp(ben)
  // Ben signs these as an admin, so the history highlights them although they tighten the policy.
  const tighten = (key: string, value: boolean | string) =>
    amend(ben, teamId, ({ policy }) => void policy.items.push({ key, value, mode: 'locked' }))
  await tighten('auth.require2fa', true)
  // The owner's device then signs a checkpoint.
  await owner.read()
  // Signed after the checkpoint, so this is the only statement in the tail and the last one in the
  // server's list.
  await tighten('ssh.hostKeyPolicy', 'strict')
  await owner.read()
  // Only Ada's and Eve's devices send attestations. Ben's sends none, which leaves his `stale`
  // cell empty and his compliance status `stale`.
  await sendAttestations(owner.get(), 'sync')
  const member = await trustOf(server.url, eve)
  await member.read()
  // Puts problems into the state of Eve's device before it attests, so that they reach the owner's
  // reports through her attestation.
  await member
    .get()
    .update(teamId, () => ({ splitView: true, badEnvelopes: [{ vaultId: vault.id, k: 1, senderId: ben.userId }] }))
  await sendAttestations(member.get(), 'sync')
  // Changes the answer in three ways: Eve's signed `view` becomes `edit`, the newest statement is
  // missing, and the history claims to be pruned.
  proxy.on('teams.reportData.get', async (_, forward) => {
    const answer = await forward()
    const { access, statements } = answer.body
    for (const entry of access) if (entry.userId === eve.userId) entry.permission = 'edit'
    return { ...answer, body: { ...answer.body, statements: statements.slice(0, -1), historyPrunedBefore: 5 } }
  })

  const reports = await teamReports(owner.get(), teamId)
  expect(reports.map(({ id }) => id)).toEqual(REPORT_IDS)
  // The cells of each row must match the declared columns exactly, so a forgotten or additional
  // cell fails here.
  for (const { id, rows } of reports)
    for (const { cells } of rows)
      expect(Object.keys(cells).toSorted()).toEqual(REPORT_COLUMNS[id].map(({ key }) => key).toSorted())

  // Shows people by name in the expected lines; values that are not user ids pass through
  // unchanged.
  const names = new Map<unknown, string>([ada, ben, eve].map(({ userId, device }) => [userId, device.name]))
  const noted = (id: ReportId) => reports.find((report) => report.id === id)!.notes
  /** The given cells of each row, and whether it needs attention. */
  const lines = (id: ReportId, ...keys: string[]) =>
    reports
      .find((report) => report.id === id)!
      .rows.map(({ cells, highlight }) =>
        [...keys.map((key) => names.get(cells[key]) ?? cells[key]), ...(highlight ? ['!'] : [])].join(' '),
      )
  expect(lines('access', 'user', 'permission', 'serverPermission')).toEqual(['ben edit edit', 'eve view edit !'])
  expect(lines('mfa', 'user', 'required', 'meets')).toEqual(['ada none true', 'ben totp false !', 'eve totp false !'])
  expect(lines('devices', 'user', 'stale')).toEqual(['ada false', 'ben ', 'eve false'])
  expect(lines('keyAge', 'keyVersion', 'ageDays')).toEqual(['1 0'])
  // Null joins as empty text, hence the two spaces: Ben has no `daysLeft`.
  expect(lines('expiring', 'user', 'daysLeft', 'pastMax')).toEqual(['ben  true !', 'eve 10 false'])
  expect(lines('compliance', 'user', 'status')).toEqual(['eve splitView !', 'ada compliant', 'ben stale !'])
  expect(noted('compliance')).toEqual([{ code: 'splitView', args: { devices: 1 } }])
  // This device has never read most of these itself.
  expect(lines('audit', 'epoch', 'signer', 'audited')).toEqual([
    ...[2, 3, 4, 5, 6, 7].map((epoch) => `${epoch} ada true`),
    '8 ben true',
    '9 ada true',
    '10 ben false !',
  ])
  // The nine rows match epochs 2 to 10 above. The checkpoint has an empty summary, so its line
  // ends in a space.
  expect(lines('history', 'kind', 'summary')).toEqual([
    'first first statement',
    ...['members', 'members', 'vaults', 'vaults'].map((changed) => `change ${changed}`),
    'change grants.maxDays – → 30; lock.required – → true',
    'change auth.require2fa – → true !',
    'checkpoint ',
    'change ssh.hostKeyPolicy – → "strict" !',
  ])
  expect(noted('history')).toEqual([{ code: 'historyPrunedBefore', args: { at: 5 } }])
  expect(noted('headroom')).toEqual([{ code: 'tailFilledBy', args: { userId: ben.userId, statements: 1, of: 1 } }])
  // Only the two-factor change leads to lockouts. Ada, as the owner, is not listed.
  expect(lines('lockouts', 'user', 'reason', 'signer')).toEqual(['ben twoFactor ben !', 'eve twoFactor ben !'])
  expect(lines('keyProblems', 'kind', 'sender', 'reportedBy')).toEqual(['badEnvelope ben eve !'])

  const tooLate = proxy.on('teams.statements.list', async () => ({ status: 500, body: { code: 'DOWN', message: '' } }))
  // A failure while the chain is read rejects the whole call with the server's code, so no partial
  // report is returned.
  await expect(teamReports(owner.get(), teamId, ['audit'])).rejects.toMatchObject({ code: 'DOWN' })
  tooLate()
  // The result keeps its fixed order, not the order of the request.
  expect((await teamReports(owner.get(), teamId, ['audit', 'access'])).map(({ id }) => id)).toEqual(['access', 'audit'])
})
