/*
 * Tests how teams are overseen, through the same requests that a window sends: proposals of an
 * admin, exports of reports and of the audit log, and the digest and single sign-on settings. Each
 * test starts its own account server and owner with `startTeam`, and proposals also need a second
 * computer for the admin. Files are chosen by queueing a path in `desktop.picks` and then calling
 * `dialog.saveFile`, which leaves the grant that an export uses up.
 */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { DAY_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { computer, credentials, personOn } from '../../../test/main/accounts.ts'
import type { TestContainer } from '../../../test/main/container.ts'
import { signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { selfSigned } from '../../../test/servers/certificate.ts'
import { startHttpServer } from '../../../test/servers/http.ts'
import { fingerprintOf } from '../../../test/servers/signed-team.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

// The flag does not add `gc` to the context that is already running, but a context created
// afterwards has it. So the function is fetched from a new one, and the order of these two lines
// matters.
setFlagsFromString('--expose-gc')
const collectGarbage: () => void = runInNewContext('gc')

/** Creates a new team and its owner, signed in to the application. */
async function startTeam() {
  const server = await startAccountServer()
  const owner = await computer('laptop').start()
  await owner.invoke('account.signup', { ...credentials(server.url), name: 'Ada' })
  const { id: teamId } = await owner.invoke('teams.create', { name: 'Ops' })
  return { server, owner, teamId }
}

const upgrade = ({ invoke }: TestContainer, teamId: string) =>
  invoke('teams.upgrade', { teamId, authz: 2, closeLost: false, policy: [] })

test('an admin proposes a change, and the owner accepts or declines it, or it expires', async () => {
  const { server, owner, teamId } = await startTeam()
  const admin = await computer('desktop').start()
  await admin.invoke('account.signup', { ...credentials(server.url, 'ben'), name: 'Ben' })
  const ben = await personOn(admin, server.url)
  const eve = await signUp(server, 'eve')
  // The owner creates each invitation, and the invited person accepts it with their own
  // connection.
  for (const { email, api } of [ben, eve]) {
    const { token } = await owner.invoke('teams.invite', { teamId, email })
    await api['invites.accept']({ params: { token } })
  }
  // Only the future admin is confirmed. The other member stays unconfirmed, so that accepting an
  // invitation proposal has a visible effect at the end.
  await owner.invoke('teams.confirmMember', { teamId, userId: ben.userId })
  await upgrade(owner, teamId)
  await owner.invoke('teams.verifyMember', { userId: ben.userId, fingerprint: fingerprintOf(ben) })
  await owner.invoke('teams.setRole', { teamId, userId: ben.userId, role: 'admin' })
  // The admin's application has to hear of the upgrade and the new role before it can accept the
  // team.
  await admin.invoke('sync.now')
  await admin.invoke('teams.acceptTeam', { teamId })

  const policy = { key: 'hosts.keysOnly', value: true, mode: 'locked', reason: 'Audit' } as const
  const propose = async (op: Parameters<typeof admin.invoke<'teams.proposals.propose'>>[1] & object) =>
    (await admin.invoke('teams.proposals.propose', op)).proposalId
  // The proposals are made one after another, which fixes the order that `listed` is compared
  // with. The third pairs one member with the fingerprint of another, so accepting it must fail.
  const [rule, invitation, another] = [
    await propose({ teamId, op: { kind: 'policies.set', op: policy } }),
    await propose({ teamId, op: { kind: 'members.invite', op: { userId: eve.userId, fp: fingerprintOf(eve) } } }),
    await propose({ teamId, op: { kind: 'members.invite', op: { userId: eve.userId, fp: fingerprintOf(ben) } } }),
  ]
  const listed = async () => (await owner.invoke('teams.proposals', { teamId })).map((view) => view.proposalId)
  const resolve = (proposalId: string, accept: boolean) =>
    owner.invoke('teams.proposals.resolve', { teamId, proposalId, accept })
  const teamsWaiting = async () => (await owner.invoke('sync.status')).teamsAttention
  // Polled, as the state arrives through syncing and not with a response. Three proposals are
  // open, yet the count is 1, because it counts teams.
  await expect.poll(teamsWaiting).toBe(1)
  expect(await listed()).toEqual([rule, invitation, another])
  await resolve(rule, true)
  // The failed attempt leaves the proposal open, as the next list shows.
  await expect(resolve(another!, true)).rejects.toMatchObject({ code: 'MEMBER_KEY_CHANGED' })
  expect(await listed()).toEqual([invitation, another])
  await resolve(invitation, true)
  // The same proposal now fails for another reason: the member it would invite has just been
  // confirmed through the other one. It can still be declined.
  await expect(resolve(another!, true)).rejects.toMatchObject({ code: 'TEAM_PROPOSAL_STALE' })
  await resolve(another!, false)
  // With nothing left to decide, the count is absent and not 0.
  await expect.poll(teamsWaiting).toBeUndefined()
  const [team] = await owner.invoke('teams.trust')
  expect(team).toMatchObject({ policy: [policy] })
  expect(team!.members).toContainEqual(expect.objectContaining({ userId: eve.userId, confirmed: true }))

  const late = await propose({ teamId, op: { kind: 'policies.remove', op: { key: policy.key } } })
  expect(await listed()).toEqual([late])
  // Moves the clock of the server instead of waiting. At exactly seven days the proposal is
  // already closed.
  server.advance(7 * DAY_MS)
  await expect(resolve(late, true)).rejects.toThrow('No such open proposal')
})

test('reports and the audit log are written only to the file that the person has chosen', async () => {
  const { owner, teamId } = await startTeam()
  const { invoke, desktop } = owner
  // Reports are refused until the team has been upgraded, which is the next step.
  await expect(invoke('teams.reports', { teamId })).rejects.toMatchObject({ code: 'VALIDATION' })
  await upgrade(owner, teamId)
  expect(await invoke('teams.chain', { teamId })).toMatchObject({ statementVersion: 3 })
  const [keyAge] = await invoke('teams.reports', { teamId, ids: ['keyAge'] })
  expect(keyAge).toMatchObject({ id: 'keyAge', rows: [{ cells: { keyVersion: 1 } }] })

  const path = join(temporaryFolder(), 'report')
  // Each successful export uses up its grant, so this is called again before the next one, even
  // though the path is the same.
  const choose = async () => {
    desktop.picks.push(path)
    await invoke('dialog.saveFile', { title: '' })
  }
  const row = { cells: ['<b>&\'"'], highlight: true }
  const document = { title: 'Ops', subtitle: '', notes: [], header: ['Key'], rows: [row] }
  const print = (more: Partial<typeof document> = {}) =>
    invoke('teams.reports.exportPdf', { teamId, report: 'access', path, document: { ...document, ...more } })
  // Nothing has been chosen yet, so even a small report is refused.
  await expect(print()).rejects.toMatchObject({ code: 'SAVE_PATH_NOT_CHOSEN' })
  await choose()
  // Each `<` is written as `&lt;` in the page, so 64 rows of 8,192 characters, 524,288 in all,
  // grow to 2,097,152.
  const cells = ['<'.repeat(8192)]
  const long = Array.from({ length: 64 }, () => ({ cells, highlight: false }))
  await expect(print({ rows: long })).rejects.toMatchObject({ code: 'REPORT_TOO_LARGE' })
  // The size was refused before anything was printed, and the grant is still there: the next line
  // prints without choosing again.
  expect(desktop.printed).toEqual([])
  expect(await print()).toEqual({ bytes: 5 })
  expect(readFileSync(path, 'utf8')).toBe('pdf 1')
  // The cell comes out as text and not as markup, with all five special characters escaped.
  expect(desktop.printed[0]).toContain('<tr class="highlight"><td>&lt;b&gt;&amp;&#39;&quot;</td></tr>')

  await choose()
  // The euro sign takes three bytes in UTF-8, so these 9 characters make 11 bytes. A count of
  // characters would fail here.
  const csv = 'vault,€\r\n'
  expect(await invoke('teams.reports.exportCsv', { teamId, report: 'access', path, csv })).toEqual({ bytes: 11 })
  expect(readFileSync(path, 'utf8')).toBe(csv)
  const { events } = await invoke('teams.audit', { teamId, limit: 2 })
  // The newest event comes first, so the CSV export stands before the PDF that was written
  // earlier.
  expect(events).toMatchObject(['csv', 'pdf'].map((format) => ({ type: 'report.exported', meta: { format } })))

  await choose()
  const query = { format: 'ndjson' as const, types: ['report.exported'], path }
  const { bytes } = await invoke('teams.audit.export', { teamId, ...query })
  const lines = readFileSync(path, 'utf8').trim().split('\n')
  // One line for each of the two report exports, and the reported size is that of the file on
  // disk.
  expect([lines.length, bytes]).toEqual([2, statSync(path).size])
  // The response is not referenced any more before its body is read.
  const body = await owner.container.app.account.exportTeamAudit(teamId, { format: 'ndjson' })
  // Each turn collects garbage and then lets the event loop go on, so that clean-up callbacks can
  // run. The body must still be readable afterwards.
  for (let turn = 0; turn < 5; turn++) {
    collectGarbage()
    await setImmediate()
  }
  expect(await new Response(body).text()).toContain('report.exported')
  const other = join(temporaryFolder(), 'audit')
  desktop.picks.push(other)
  await invoke('dialog.saveFile', { title: '' })
  // A new id belongs to no team of this account, so the server answers with 403.
  const refused = () => invoke('teams.audit.export', { ...query, teamId: newId(), path: other })
  await expect(refused()).rejects.toMatchObject({ details: { status: 403 } })
  // The first attempt has used up the grant although it failed, so the second does not get as far
  // as the server.
  await expect(refused()).rejects.toMatchObject({ code: 'SAVE_PATH_NOT_CHOSEN' })
  // The refusal came before the file was opened for writing.
  expect(existsSync(other)).toBe(false)
})

test('an exported audit log names vaults', async () => {
  const { owner, teamId } = await startTeam()
  // The quotes in the name test the escaping: JSON writes `\"`, and CSV then doubles the quote to
  // `\""`.
  const { id: vaultId } = await owner.invoke('teams.createVault', { teamId, name: 'Lab "1"' })
  const meta = { vaultId, vaultName: 'Lab "1"' }
  const path = join(temporaryFolder(), 'audit')
  const exported = async (format: 'csv' | 'ndjson') => {
    owner.desktop.picks.push(path)
    await owner.invoke('dialog.saveFile', { title: '' })
    await owner.invoke('teams.audit.export', { teamId, format, types: ['vault.created'], path })
    return readFileSync(path, 'utf8').trim().split('\n').at(-1)!
  }
  expect(JSON.parse(await exported('ndjson'))).toMatchObject({ meta })
  const cell = /"(\{.*\})"/.exec(await exported('csv'))![1]!
  // Undoes the doubling of CSV first; only then is the cell valid JSON again.
  expect(JSON.parse(cell.replaceAll('""', '"'))).toEqual(meta)
})

test("a team's digest and single sign-on settings are read from the server, and metadata only over https", async () => {
  const { owner, teamId } = await startTeam()
  const { invoke } = owner
  await invoke('teams.digest.set', { teamId, frequency: 'weekly' })
  expect(await invoke('teams.digest.get', { teamId })).toEqual({ frequency: 'weekly', lastSentAt: null })

  const provider = { idpEntityId: 'https://idp.example', idpSsoUrl: 'https://idp.example/sso' }
  const settings = { ...provider, organization: 'ops', idpCerts: [selfSigned().certificate], requireSso: false }
  await invoke('teams.saml.set', { teamId, ...settings })
  expect(await invoke('teams.saml.get', { teamId })).toMatchObject({ config: { ...provider, organization: 'ops' } })
  expect(await invoke('teams.saml.remove', { teamId })).toMatchObject({ config: null })

  const { origin } = await startHttpServer(({ url }, response) => {
    if (url === '/moved') response.writeHead(302, { location: '/metadata' }).end()
    else if (url === '/gone') response.writeHead(404).end()
    else response.end(url === '/long' ? 'x'.repeat(524_289) : '<EntityDescriptor/>')
  })
  const read = async (url: string) => (await invoke('teams.saml.fetchMetadata', { url })).xml
  expect(await read(`${origin}/metadata`)).toBe('<EntityDescriptor/>')
  await expect(read(`${origin}/long`)).rejects.toThrow('The metadata is larger than 512 KiB')
  await expect(read(`${origin}/gone`)).rejects.toThrow('HTTP 404')
  // The redirect leads to a page that can be read directly, as shown above, so the failure is due
  // to the redirect itself.
  await expect(read(`${origin}/moved`)).rejects.toMatchObject({ code: 'NETWORK' })
  // A plain HTTP address in a network, an address of a file and a text that is no address all get
  // the same refusal.
  for (const url of ['http://10.0.0.1/metadata', 'file:///etc/passwd', 'metadata'])
    await expect(read(url)).rejects.toThrow('must use https')
})
