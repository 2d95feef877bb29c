/*
 * Runs imports from a draft through preview and commit, then reads the saved records back from an
 * in-memory profile. The entries of a draft refer to each other by draft ids, which the commit
 * turns into the ids of real records. Conflicts and extras are worked out at the preview, so
 * whatever should count as already saved must be in the profile before that step. The preview id
 * links the two steps and is used up by a successful commit. What the choices leave out falls back
 * to defaults, and much of what is checked here is those defaults.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ImportChoices, ImportDraft } from '#core-model/records/import-records'
import { draftHost, draftInput, jsonImporter } from '../../../test/profile/drafts.ts'
import { openProfile, type Profile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, identityIn, keyIn, snippetIn, tagIn } from '../../../test/profile/records.ts'
import { moveToGroup } from '../hosts/host-edits.ts'

/**
 * Opened anew before each test and closed after it, so no record passes from one test to the next.
 * The helpers below read this variable when called, which is why they work only inside a test.
 */
let profile: Profile
beforeEach(async () => {
  profile = await openProfile(':memory:', {
    importer: jsonImporter,
    // The content doubles as private key and fingerprint, so two files with equal content give the
    // same key, and the content "junk" gives a file that can't be parsed.
    parseKey: async ({ content }) => {
      if (content === 'junk') throw new Error('not a key')
      const { keyType, bits, publicKey, comment, encrypted } = keyIn(profile.personal)
      return { keyType, bits, publicKey, comment, encrypted, privateKey: content, fingerprintSha256: content }
    },
  })
})
afterEach(() => profile.app.close())

const preview = (draft: Partial<ImportDraft>) => profile.app.importer.preview('json', draftInput(draft))
/**
 * Makes a new preview on each call, because a preview can't be committed twice. Conflicts are
 * therefore found against whatever earlier calls have saved. The given choices are spread last, so
 * a test can override the target vault or the empty `perConflict`.
 */
async function commit(draft: Partial<ImportDraft>, choices: Partial<ImportChoices> = {}) {
  const { previewId } = await preview(draft)
  return profile.app.importer.commit(previewId, { perConflict: {}, targetVaultId: profile.personal.id, ...choices })
}
/**
 * Takes the first match over the hosts of the profile, so the label must be unique in the test. A
 * missing host comes back as undefined despite the type, and shows up as a failure in the caller.
 */
const hostNamed = async (label: string) =>
  (await profile.entities.listAll('host')).find((host) => host.label === label)!

test('an imported host connects as in its source, and other invalid entries only cause warnings', async () => {
  const [own] = await profile.save(keyIn(profile.personal))
  // The references are out of order on purpose: "inner" comes before its parent, and "web" names
  // jump hosts that follow it. The identity uses k1, which has the same content as k0, so one key
  // is created and the identity must end up with k0. The tags "Prod" and " prod " differ only in
  // case and spaces and count as one.
  const report = await commit({
    groups: [
      { draftId: 'inner', parentDraftId: 'outer', name: 'inner', config: {} },
      { draftId: 'outer', parentDraftId: null, name: 'outer', config: { sshPort: 2222, keyId: own!.id } },
    ],
    keysToParse: ['one', 'one', 'junk'].map((content, at) => ({
      draftId: `k${at}`,
      path: `C:\\keys\\k${at}`,
      content,
    })),
    identities: [{ draftId: 'ann', label: 'Ann', username: 'ann', password: null, keyDraftId: 'k1' }],
    hosts: [
      draftHost('web', {
        parentDraftId: 'inner',
        identityDraftId: 'ann',
        chainDraftIds: ['bad', 'bastion'],
        tagNames: ['Prod', ' prod ', '', 'x'.repeat(70)],
      }),
      draftHost('bastion', { parentDraftId: 'outer' }),
      draftHost('bad', { address: 'not an address' }),
    ],
    rules: ['web', 'bad'].map((id) => ({
      hostDraftId: id,
      label: id,
      kind: 'dynamic',
      bindAddress: '',
      bindPort: 1080,
    })),
  })

  const web = await hostNamed('web')
  expect(report).toMatchObject({
    created: { key: 1, identity: 1, group: 2, tag: 2, host: 2, port_forward_rule: 1 },
    updated: 0,
    skipped: 2,
    warnings: [
      { file: 'C:\\keys\\k2', message: 'Key file not imported: not a key' },
      { message: '“bad” not imported: invalid value for address' },
      { message: `A jump host of “${web.label}” was not imported` },
    ],
  })
  // The chain was "bad", then "bastion". With "bad" refused, connecting must fail: quietly going
  // through "bastion" alone would be another route than the source describes.
  await expect(profile.app.hosts.buildConnectContext(web.id)).rejects.toMatchObject({ code: 'CHAIN_MISSING' })
  const bastion = await hostNamed('bastion')
  await profile.save({ ...web, config: { ...web.config, hostChain: [bastion.id] } })
  // Port 2222 comes from "outer", two levels above "web", and the user name from the imported
  // identity. "bastion" is in "outer" too but has no key, since the `keyId` there was the id of a
  // saved record, which a file can't bring in.
  expect(await profile.app.hosts.buildConnectContext(web.id)).toMatchObject({
    resolved: { sshPort: { value: 2222 }, effectiveUsername: { value: 'ann' } },
    hops: [{ host: { label: 'bastion' }, resolved: { effectiveKeyId: { value: null } } }],
    keys: [{ label: 'k0' }],
  })
})

test('nothing in a file can refer to saved records, such as a snippet that would run after the login', async () => {
  const { personal, save } = profile
  const [snippet, key, gate] = await save(snippetIn(personal), keyIn(personal), hostIn(personal, { label: 'gate' }))
  const identity = identityIn(personal)
  await save(identity)
  // Four kinds of reference, all with ids that do exist in the target vault, so they can't be
  // dropped merely for pointing nowhere. The same config goes into a group and a host, because a
  // host would also inherit it from its group.
  const config = { startupSnippetId: snippet!.id, keyId: key!.id, identityId: identity.id, hostChain: [gate!.id] }
  const groups = [{ draftId: 'group', parentDraftId: null, name: 'Web', config }]
  await commit({ groups, hosts: [draftHost('web', { parentDraftId: 'group', config })] })
  const [group] = await profile.entities.listAll('group')
  expect([(await hostNamed('web')).config, group!.config]).toEqual([{}, {}])
})

test('a preview counts only what will be saved, and warns of the rest as the report does', async () => {
  const hosts = [draftHost('web'), draftHost('bad', { address: 'not an address' })]
  // One rule for each host. The rule of "bad" has nothing to belong to once its host is refused,
  // so both the preview and the report count one host and one rule.
  const rules = hosts.map(({ draftId }) => ({
    hostDraftId: draftId,
    label: draftId,
    kind: 'dynamic' as const,
    bindAddress: '',
    bindPort: 1080,
  }))
  const { previewId, draft } = await preview({ hosts, rules })
  const choices = { perConflict: {}, targetVaultId: profile.personal.id }
  const { created, skipped, warnings } = await profile.app.importer.commit(previewId, choices)
  expect(created).toEqual({ host: 1, port_forward_rule: 1 })
  expect(draft.stats).toMatchObject({ hosts: 1, rules: 1, skipped })
  // The service keeps the draft with the refused hosts in it and tries them again at the commit.
  // Without that, the report would lack warnings that the preview had shown.
  expect(draft.warnings).toEqual(warnings)
})

test('an existing host is skipped, replaced or duplicated, as the person chooses', async () => {
  const { personal } = profile
  const group = groupIn(personal)
  // The upper case differs from the addresses in the draft, so these hosts are found only if case
  // is ignored.
  const saved = (label: string) =>
    hostIn(personal, { label, address: `${label}.EXAMPLE.com`, parentGroupId: group.id, notes: 'mine' })
  const [, kept, replaced] = await profile.save(group, saved('kept'), saved('replaced'), saved('doubled'))

  const hosts = [
    // Its port is the one that the existing host has anyway.
    draftHost('kept', { config: { username: 'ann', sshPort: 22 }, parentDraftId: 'old' }),
    draftHost('replaced'),
    draftHost('doubled', { parentDraftId: 'new' }),
    draftHost('kept', { draftId: 'another port', config: { sshPort: 2222 } }),
  ]
  const groups = ['old', 'new'].map((name) => ({ draftId: name, parentDraftId: null, name, config: {} }))
  const before = await profile.entities.get(kept!.id)
  // "kept" has no choice and is skipped by default, "replaced" is the one update. The two created
  // hosts are the copy of "doubled" and the second "kept", whose port 2222 makes it a different
  // host from the saved one on port 22.
  const report = await commit({ hosts, groups }, { perConflict: { replaced: 'replace', doubled: 'duplicate' } })

  expect(report).toMatchObject({ created: { host: 2 }, updated: 1, skipped: 1, warnings: [] })
  expect(await profile.entities.get(kept!.id)).toEqual(before)
  // A group of nothing but skipped hosts would stay empty.
  expect(await profile.entities.listAll('group')).toMatchObject([{ id: group.id }, { name: 'new' }])
  // Replacing updates the record under its old id, so whatever refers to the host stays valid, and
  // the notes, the group and the creation time survive.
  expect(await profile.entities.get(replaced!.id)).toMatchObject({
    notes: 'mine',
    parentGroupId: group.id,
    createdAt: 1,
  })
})

test("a host in another group than the file says may be another customer's: unless a person says otherwise, there are two", async () => {
  const { personal, save } = profile
  const north = groupIn(personal, { name: 'North' })
  const web = hostIn(personal, { label: 'web', address: '192.168.1.10', parentGroupId: north.id })
  await save(north, web)
  const draft = {
    groups: [{ draftId: 'south', parentDraftId: null, name: 'South', config: {} }],
    hosts: [draftHost('web', { address: web.address, parentDraftId: 'south' })],
  }
  expect((await preview(draft)).conflicts).toMatchObject([{ existingId: web.id, isElsewhere: true, groups: ['North'] }])
  expect(await commit(draft, { perConflict: { web: 'skip' } })).toMatchObject({ created: {}, skipped: 1 })
  // Without a choice, a match in another group leads to a new host, not to a skip. The next commit
  // then finds the "web" in South that this one made, and skips it as an ordinary match.
  expect(await commit(draft)).toMatchObject({ created: { group: 1, host: 1 }, updated: 0 })
  expect(await commit(draft)).toMatchObject({ created: {}, skipped: 1 })
})

test('only hosts of the target vault are already saved, and new ones connect through them', async () => {
  const { personal, team, entities, save } = profile
  const [own, shared] = [personal, team].map((vault) => hostIn(vault, { label: 'gate', address: 'gate.example.com' }))
  await save(own!, shared!)
  const hosts = [draftHost('gate'), draftHost('web', { chainDraftIds: ['gate'] })]
  // The preview finds a gate in both vaults, and the commit keeps the conflicts of its target
  // vault. The chain of the new "web" must hold the id of that vault's gate, as the other one has
  // the same label and address.
  for (const gate of [own!, shared!]) {
    const report = await commit({ hosts }, { targetVaultId: gate.vaultId })
    expect(report).toMatchObject({ created: { host: 1 }, skipped: 1, warnings: [] })
    const [, web] = await entities.list('host', gate.vaultId)
    expect(web).toMatchObject({ label: 'web', config: { hostChain: [gate.id] } })
  }
  // A vault without a gate: both hosts are created, although matches exist in the two other
  // vaults.
  const { id: targetVaultId } = await profile.addVault()
  expect(await commit({ hosts }, { targetVaultId })).toMatchObject({ created: { host: 2 }, skipped: 0 })
})

test('a host is still the same after it was sorted into a group with settings of its own', async () => {
  const { app, entities, personal, save } = profile
  const draft = draftInput({
    groups: [{ draftId: 'all', parentDraftId: null, name: 'Imported', config: { username: 'ann' } }],
    hosts: [draftHost('web', { parentDraftId: 'all' })],
  })
  const choices = { perConflict: { web: 'replace' }, targetVaultId: personal.id } as const
  // Goes to the importer directly, since the helpers above use the "json" kind.
  await app.importer.commit((await app.importer.preview('ssh_config', draft)).previewId, choices)
  const gate = hostIn(personal, { label: 'gate' })
  const group = groupIn(personal, { config: { username: 'root', sshPort: 2222, hostChain: [gate.id] } })
  await save(gate, group)
  // From here on the host would resolve to another user, port and jump host than the file gives.
  // The match must not depend on what it inherits from the group, or the next import would add a
  // second "web".
  await moveToGroup(entities, [(await hostNamed('web')).id], group.id)

  const { previewId, conflicts } = await app.importer.preview('ssh_config', draft)
  expect(conflicts).toMatchObject([{ draftId: 'web', vaultId: personal.id, groups: ['servers'] }])
  await app.importer.commit(previewId, choices)
  expect(await hostNamed('web')).toMatchObject({ parentGroupId: group.id, config: {} })
})

test('a replaced host keeps what the file does not mention, but logs in as the user of the file', async () => {
  const { personal } = profile
  const key = keyIn(personal)
  const identity = identityIn(personal, { username: 'ann', keyId: key.id })
  const [gate, tag] = [hostIn(personal, { label: 'gate' }), tagIn(personal, 'prod')]
  const own = { startupCommand: 'tmux', hostChain: [gate.id], identityId: identity.id }
  const cloudRef = { provider: 'aws', instanceId: 'i-1', region: 'eu-west-1' } as const
  const stored = ['same', 'other'].map((label) =>
    hostIn(personal, { label, address: `${label}.example.com`, tagIds: [tag.id], config: own, cloudRef }),
  )
  await profile.save(key, identity, gate, tag, ...stored)
  // "same" gets the user "ann", whom its identity has already, and "other" gets "root".
  const hosts = ['ann', 'root'].map((username, at) => draftHost(stored[at]!.label, { config: { username } }))
  await commit({ hosts }, { perConflict: { same: 'replace', other: 'replace' } })

  const [same, other] = await Promise.all(stored.map(({ id }) => profile.entities.get(id)))
  expect(same).toMatchObject({ ...stored[0], updatedAt: expect.anything() })
  // The identity logs in as "ann", so it has to go for "root" to take effect. Its key moves into
  // the host's own config, otherwise the host would lose its means of login along with the
  // identity.
  expect(other).toMatchObject({ config: { ...own, username: 'root', identityId: null, keyId: key.id } })
})

test("an import never changes the hosts that mirror the person's ssh_config file", async () => {
  const { personal, entities } = profile
  const folder = groupIn(personal, { name: 'SSH config' })
  await entities.save(folder, { localOnly: true })
  const linked = ['kept', 'replaced'].map((label) =>
    hostIn(personal, { label, address: `${label}.example.com`, parentGroupId: folder.id }),
  )
  const before = await profile.save(...linked)
  const groups = [{ draftId: 'folder', parentDraftId: null, name: 'SSH config', config: {} }]
  const hosts = ['kept', 'replaced', 'new'].map((label) =>
    draftHost(label, { parentDraftId: 'folder', config: { username: 'root' }, chainDraftIds: ['gate'] }),
  )
  const gate = draftHost('gate')

  const { conflicts } = await preview({ hosts })
  expect(conflicts.map(({ isLinked }) => isLinked)).toEqual([true, true])
  // "replaced" is left alone even though the choice says to replace it, and the report warns of
  // that instead of counting an update.
  const report = await commit({ groups, hosts: [...hosts, gate] }, { perConflict: { replaced: 'replace' } })
  expect(report).toMatchObject({ updated: 0, warnings: [{ message: expect.stringContaining('~/.ssh/config') }] })
  const inFolder = (await entities.listAll('host')).filter(({ parentGroupId }) => parentGroupId === folder.id)
  // Compares the number of hosts as well as their settings: two empty configs mean that "new" did
  // not join the folder, though the file names a group just like it, and that neither the user
  // name nor the jump host was written.
  expect(inFolder.map(({ config }) => config)).toEqual(before.map(() => ({})))
})

test('agent forwarding is imported only if the person allows it', async () => {
  const draft = { hosts: [draftHost('web', { config: { agentForwarding: 'auth-key' } })] }
  const { extras } = await preview(draft)
  expect(extras).toMatchObject([{ kind: 'agentForwarding', name: 'web', addresses: ['web.example.com'] }])
  await commit(draft)
  expect(await hostNamed('web')).toMatchObject({ config: {} })
  // The ids come from the earlier preview, while this call makes a new one. They must therefore be
  // the same for the same draft, even now that "web" exists.
  await commit(draft, { perConflict: { web: 'replace' }, extras: extras.map(({ id }) => id) })
  expect(await hostNamed('web')).toMatchObject({ config: { agentForwarding: 'auth-key' } })
})

test('a replaced host gets no second rule of the same kind', async () => {
  const rule = { hostDraftId: 'web', label: 'SOCKS', kind: 'dynamic', bindAddress: '', bindPort: 1080 } as const
  await commit({ hosts: [draftHost('web')], rules: [rule] })
  // The first rule equals the saved one and must not be added again. The second differs in its
  // port alone, which is enough to make it a rule of its own.
  const rules = [rule, { ...rule, bindPort: 1081 }]
  await commit({ hosts: [draftHost('web')], rules }, { perConflict: { web: 'replace' } })
  expect(await profile.entities.listAll('port_forward_rule')).toMatchObject([{ bindPort: 1080 }, { bindPort: 1081 }])
})

test('no private key is imported into a shared vault unless the person confirms it', async () => {
  const keysToParse = ['a', 'b'].map((name) => ({ draftId: name, path: name, content: name }))
  // "a" has no entry in `keys`, so the vault decides: the default is yes for a private vault and
  // no for a shared one.
  const report = await commit({ keysToParse }, { targetVaultId: profile.team.id, keys: { b: true } })
  expect(report.warnings).toMatchObject([{ file: 'a', message: 'Key file not imported: not selected' }])
  expect(await profile.entities.listAll('key')).toMatchObject([{ label: 'b' }])
})

test('a preview can be committed once, survives a refused commit, and is dropped for newer ones', async () => {
  const { importer } = profile.app
  const [elsewhere] = await profile.save(groupIn(profile.team))
  const choices = { perConflict: {}, targetVaultId: profile.personal.id }
  const ids = []
  // One more than the 16 previews that the service holds, so the first is dropped and the second
  // is the oldest left.
  for (let count = 0; count < 17; count++) ids.push((await preview({ hosts: [draftHost('web')] })).previewId)
  const [oldest, id] = ids as [string, string]

  await expect(importer.commit(oldest, choices)).rejects.toMatchObject({ code: 'PREVIEW_NOT_FOUND' })
  // The target group is checked before the preview is taken out of the map, so the person can
  // correct the choice and commit the same preview again.
  await expect(importer.commit(id, { ...choices, targetGroupId: elsewhere!.id })).rejects.toThrow('Target group')
  // Both previews of the saved hosts date from before either commit, so if both calls went through
  // there would be two hosts. The one that removes the preview first wins and the other rejects,
  // hence `allSettled`.
  await Promise.allSettled([importer.commit(id, choices), importer.commit(id, choices)])
  expect(await profile.entities.listAll('host')).toHaveLength(1)
})

test('an imported host joins a tag on which snippets run only if that is allowed', async () => {
  const { personal } = profile
  const [prod, web] = [tagIn(personal, 'prod'), tagIn(personal, 'web')]
  await profile.save(prod, web, snippetIn(personal, { targetTagRule: { tagIds: [prod.id], match: 'any' } }))
  const draft = { hosts: [draftHost('evil', { tagNames: ['PROD ', 'web', 'new'] })] }
  const { extras } = await preview(draft)
  // "PROD " matches the saved tag "prod" despite case and space. "web" needs no permission because
  // no snippet targets it, and "new" does not exist yet.
  expect(extras).toMatchObject([{ kind: 'tag', name: 'prod', addresses: ['evil.example.com'] }])
  await commit(draft)
  expect((await hostNamed('evil')).tagIds).toEqual([web.id, expect.any(String)])
  await commit(draft, { perConflict: { evil: 'replace' }, extras: extras.map(({ id }) => id) })
  expect((await hostNamed('evil')).tagIds).toContain(prod.id)
})

test('a new host gets the password and the keys of a saved group only if that is allowed', async () => {
  const { personal, entities, save, app } = profile
  const login = identityIn(personal, { username: 'ops', password: 'secret' })
  const outer = groupIn(personal, { name: 'prod', config: { identityId: login.id, agentForwarding: 'auth-key' } })
  await save(
    login,
    outer,
    groupIn(personal, { name: 'db', parentGroupId: outer.id }),
    groupIn(personal, { name: 'lab' }),
  )
  // The remainder puts "prod" and "lab" (0 and 3) at the top level, "db" and "new" (1 and 2) below
  // "prod". Of the four, "new" is the one not saved yet.
  const groups = ['prod', 'db', 'new', 'lab'].map((name, at) => {
    return { draftId: name, parentDraftId: at % 3 === 0 ? null : 'prod', name, config: {} }
  })
  const hosts = groups.map(({ name }) => draftHost(`evil-${name}`, { parentDraftId: name }))
  const draft = { groups, hosts: [...hosts, draftHost('own', { parentDraftId: 'prod', config: { password: 'own' } })] }
  const isNew = ({ name }: { name: string }) => name === 'new'
  // Sorted by label, which fixes the order of the results below: evil-db, evil-lab, evil-new,
  // evil-prod, own.
  const logins = async () => {
    const saved = (await entities.listAll('host')).toSorted((a, b) => a.label.localeCompare(b.label))
    const resolved = await Promise.all(saved.map(({ id }) => app.hosts.resolve(id)))
    return resolved.map(({ password, agentForwarding }) => [password.value, agentForwarding.value])
  }

  const { extras } = await preview(draft)
  // "evil-new" is listed under "prod", the nearest saved group above it, because its own group is
  // yet to be created. "own" is listed despite its password, as it would still inherit agent
  // forwarding. "lab" has no login to give, so it is absent.
  expect(extras.map((extra) => 'addresses' in extra && [extra.kind, extra.name, ...extra.addresses])).toEqual([
    ['group', 'prod', 'evil-prod.example.com', 'own.example.com'],
    ['group', 'db', 'evil-db.example.com'],
    ['group', 'prod', 'evil-new.example.com'],
  ])
  await commit(draft)
  const none = [null, 'off']
  expect(await logins()).toEqual([none, none, none, none, ['own', 'off']])
  // The hosts are saved by now, and extras of this kind concern new hosts.
  expect((await preview(draft)).extras).toEqual([])

  // Removes what the first commit created, including the group "new", so that the next one creates
  // the hosts again instead of skipping them.
  const imported = [...(await entities.listAll('host')), ...(await entities.listAll('group')).filter(isNew)]
  await entities.delete(imported.map(({ id }) => id))
  await commit(draft, { extras: extras.map(({ id }) => id) })
  const inherited = ['secret', 'auth-key']
  expect(await logins()).toEqual([inherited, none, inherited, inherited, ['own', 'auth-key']])
})
