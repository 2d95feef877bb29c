/*
 * Runs the host and group editors in a browser window whose bridge is answered by the tests. Each
 * test calls edit, which opens one editor over a small set of records, then types and clicks as a
 * person would and compares the entities that the window asked to save. The bridge answers from
 * the array stored, so a test plays another device or window by changing that array and, in most
 * cases, emitting the event that announces the change. A save that should succeed goes through the
 * save helper; one that should be refused clicks the button directly, because the helper waits for
 * the form to close.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { EntityView } from '#contract/ipc/views/entities'
import { internalError } from '#core-model/errors'
import type { CloudSyncConfig, Group, Host } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import { SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import { groupIn, hostIn, identityIn, tagIn, vaultWith, viewOf } from '../../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import type { Answers } from '../../../../../test/window/bridge.ts'
import { LOCKED, UNLOCKED, destination, forThisTest, openWindow } from '../../../../../test/window/frame.tsx'
import { registerNav } from '../../../frame/registry.ts'
import '../../lock/index.ts'
import { GroupEditor } from './GroupEditor.tsx'
import { HostEditor } from './HostEditor.tsx'

/**
 * The host web lies in Europe, which lies in Production, so its port 2200 is inherited across two
 * levels.
 */
const vault = vaultWith('owner')
const production = groupIn(vault, { name: 'Production', config: { sshPort: 2200, env: { STAGE: 'prod' } } })
const europe = groupIn(vault, { name: 'Europe', parentGroupId: production.id })
const tag = tagIn(vault, 'web')
/**
 * The form has no control for tmuxSession. It shows whether saving keeps a setting that cannot be
 * edited there.
 */
const web = hostIn(vault, {
  label: 'web1',
  parentGroupId: europe.id,
  config: { password: SECRET_PLACEHOLDER, tmuxSession: 'work' },
})
const gate = hostIn(vault, { label: 'gate', address: 'gate.example' })

/**
 * Without exact, "Password" would also match "Proxy password".
 */
const field = (label: string) => page.getByLabelText(label, { exact: true })
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * Opens the editor for a record, or for a new one if the subject holds null. The answers replace
 * the default ones of the same name, and parentGroupId is the group in which a new record starts.
 */
async function edit(
  subject: { host: Host | null } | { group: Group | null },
  answers: Answers = {},
  parentGroupId: string | null = null,
) {
  const edited = 'host' in subject ? subject.host : subject.group
  // The edited version takes the place of its fixture, so a test can open a variant of web. The
  // order matters: tests reach Production as stored[0] and web as stored[3].
  const stored: EntityView[] = [production, europe, tag, web, gate].map((row) =>
    viewOf(row.id === edited?.id ? edited : row),
  )
  const onClose = vi.fn()
  const shared = { place: { vaultId: vault.id, parentGroupId }, onClose }
  const component = () =>
    'host' in subject ? <HostEditor {...shared} {...subject} /> : <GroupEditor {...shared} {...subject} />
  forThisTest(registerNav({ ...destination('hosts', 10), component }))
  // The answers read stored anew at each request, so it has to be changed in place. A save is
  // answered but not written back: later reads still give the earlier row.
  const main = await openWindow({
    'vaults.list': () => [vault],
    'entities.list': ({ type }) => stored.filter((row) => row.type === type),
    'entities.get': ({ id }) => stored.find((row) => row.id === id) ?? null,
    'entities.save': ({ entity }) => viewOf(entity),
    ...answers,
  })
  // Everything the window has asked to save so far, in order, including saves after which the form
  // stayed open.
  const saved = () => main.asked('entities.save').map(({ entity }) => entity)
  // Resolves only once the form has closed, and gives the last entity, because new tags are saved
  // before their host.
  async function save() {
    await button('Save').click()
    await expect.poll(() => onClose).toHaveBeenCalled()
    return saved().at(-1)
  }
  return { main, stored, saved, save, onClose }
}

test('inherited, none and empty are saved as different values, and typing replaces a stored password', async () => {
  const { save } = await edit({ host: web })
  await expect.element(page.getByText('Inherited from group Production: 2200')).toBeVisible()
  await field('Password').click()
  // The text is typed behind the placeholder of the stored password, yet the saved value is just
  // "xy": typing replaces the placeholder as a whole.
  await userEvent.keyboard('{End}xy')
  // Both fields are filled and emptied again, with different results: the port goes back to
  // inheriting, while the start path becomes null, which is a value of its own.
  await field('SSH port').fill('22')
  await field('SSH port').fill('')
  await field('SFTP start path').fill('/srv')
  await field('SFTP start path').fill('')
  // The last of these buttons belongs to the environment variables. An override without rows is
  // saved as {}, not as an absent key.
  await button('Override here').last().click()
  await field('Line height').click()
  await userEvent.keyboard('1.5')
  // Has to run before the save, which closes the dialog.
  expect(await seriousFindings(page.getByRole('dialog').element())).toEqual([])
  expect(await save()).toEqual({
    ...web,
    updatedAt: expect.any(Number),
    config: { password: 'xy', tmuxSession: 'work', sftpStartPath: null, env: {}, lineHeight: 1.5 },
  })
})

test('a pasted command fills in the form, and Tab leads from field to field whatever is in them', async () => {
  const { save } = await edit({ host: { ...web, config: {} } }, { 'hosts.saveJumpHosts': () => [gate.id] })
  await field('Address').click()
  // The event carries its own data, so the test does not depend on the system clipboard. The
  // backslash and line break make it a command continued on a second line.
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'ssh -p 2222 \\\n  -J gate.example deploy@10.1.2.3')
  field('Address')
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.element(field('Username')).toHaveValue('deploy')
  // The focus is still in the address. Each Tab has to select what the paste filled in, or the
  // username would become a mix of "deploy" and "root".
  await userEvent.keyboard('{Tab}22{Tab}root{Tab}secret')
  await field('SSH port').click()
  await userEvent.keyboard('{Alt>}{Delete}{/Alt}')
  expect(await save()).toMatchObject({
    address: '10.1.2.3',
    config: { username: 'root', password: 'secret', hostChain: [gate.id] },
  })
})

test.each(['{Enter}', '{Tab}'])('a command that is typed fills in the form, too: %s', async (key) => {
  const { save, saved } = await edit({ host: { ...web, config: {} } })
  await field('Address').fill('ssh -p 2222 deploy@10.1.2.3')
  await userEvent.keyboard(key)
  await expect.element(field('Address')).toHaveValue('10.1.2.3')
  // The key only takes the command apart. Enter must not submit the form at the same time.
  expect(saved()).toEqual([])
  expect(await save()).toMatchObject({ address: '10.1.2.3', config: { username: 'deploy', sshPort: 2222 } })
})

test('the form says that an identity logs in, or that it is gone', async () => {
  const deployer = identityIn(vault, { label: 'deployer', username: 'deploy' })
  // The identity is not among the stored records yet, so the form first calls it gone. The
  // username "admin" is the host's own; the later message names the identity's "deploy" instead.
  const host = { ...web, config: { username: 'admin', identityId: deployer.id } }
  const { main, stored } = await edit({ host })
  await expect.element(page.getByText(/^This identity no longer exists/)).toBeVisible()
  stored.push(viewOf({ ...deployer, hasPassword: true }))
  main.emit('entities.changed', { types: ['identity'], ids: [deployer.id] })
  await expect.element(page.getByText(/^The identity deployer \(deploy\) is used/)).toBeVisible()
})

test('a host whose vault closes meanwhile is not called deleted, and the form keeps what was typed', async () => {
  const { main, stored } = await edit({ host: web })
  await field('Label').fill('typed')
  // The host and its vault vanish together, and only afterwards does the sync state tell that the
  // vault was closed on this device. In between the form may speak of ended access, but not of a
  // deleted host.
  stored.splice(0)
  main.answers['vaults.list'] = () => []
  main.emit('entities.changed', { types: ['host'], ids: [web.id] })
  await expect.element(page.getByText(/^Your access has ended/)).toBeVisible()
  const closed = { vaultId: vault.id, teamId: 't', name: 'Ops', code: 'TEAM_DEVICE_GATED', isHidden: true }
  main.emit('sync.state', { status: 'idle', pending: 0, closedVaults: [closed] })
  await expect.element(page.getByText('Closed on this device: Ops')).toBeVisible()
  // The typed label has to survive both steps.
  await expect.element(field('Label')).toHaveValue('typed')
})

test('a password that the lock has cleared must be entered again, and a stored one stays', async () => {
  const proxy = { type: 'http', host: 'proxy', port: 3128 } as const
  // The host has a stored password and a proxy without one, so the lock meets both kinds: a
  // placeholder that it keeps and a typed secret that it empties.
  const { main, saved, save } = await edit({ host: { ...web, config: { ...web.config, proxy } } })
  await field('Proxy password').fill('new')
  main.emit('lock.state', LOCKED)
  await expect.element(field('Proxy password')).toHaveValue('')
  main.emit('lock.state', UNLOCKED)
  await button('Save').click()
  // The empty password counts as an error because it was not empty when the form was opened.
  // Otherwise the save would silently drop what was typed.
  await expect.element(page.getByText(/^Cleared when Velmarch locked/)).toBeVisible()
  expect(saved()).toEqual([])
  await field('Proxy password').fill('again')
  expect(await save()).toMatchObject({ config: { password: SECRET_PLACEHOLDER, proxy: { password: 'again' } } })
})

test('the lock makes no unsaved change out of a stored password', async () => {
  const { main, onClose } = await edit({ host: web })
  await expect.element(field('Password')).toBeVisible()
  main.emit('lock.state', LOCKED)
  // Waits until the lock screen is really up before unlocking again.
  await expect.element(field('PIN')).toBeVisible()
  main.emit('lock.state', UNLOCKED)
  // Cancel closes at once only if the draft equals what was opened, so the placeholder must come
  // through the lock unchanged.
  await button('Cancel').click()
  expect(onClose).toHaveBeenCalled()
})

test('an error in the collapsed advanced section is shown and focused', async () => {
  const { saved } = await edit({ host: web })
  // 500 is above the limit of 300. The section is open at first because web has a setting outside
  // the basic fields, so the next click collapses it over the error.
  await field('Connect timeout (s)').fill('500')
  await button('Advanced').click()
  await button('Save').click()
  await expect.element(field('Connect timeout (s)')).toHaveFocus()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Enter a number from 1 to 300.')
  expect(saved()).toEqual([])
})

test('a text that the record cannot hold is reported at its field', async () => {
  const { saved } = await edit({ host: web })
  // One character more than the 10,000 that are allowed.
  await field('Notes').fill('x'.repeat(10_001))
  await button('Save').click()
  await expect.element(field('Notes')).toHaveFocus()
  await expect.element(field('Notes')).toHaveAccessibleDescription(/10,000 characters at most/)
  expect(saved()).toEqual([])
})

test('an existing tag is used whatever its case, and a new one is created once', async () => {
  const { save, saved } = await edit({ host: web })
  await field('Tags').click()
  // The comma ends a tag just as Enter does. "WEB" finds the existing "web", and "DB" finds the
  // "db" that was entered just before.
  await userEvent.keyboard('WEB,db{Enter}DB{Enter}')
  const host = await save()
  // Exactly two saves, the tag first, since the host refers to its id.
  expect(saved()).toMatchObject([{ type: 'tag', name: 'db' }, { type: 'host' }])
  expect(host).toMatchObject({ tagIds: [tag.id, saved()[0]?.id] })
})

test('only what was edited is saved, and the form says if another device has changed the same', async () => {
  const { main, stored, save } = await edit({ host: web })
  // Plays the other device: replaces the stored host and announces it.
  const change = (fields: Partial<Host>) => {
    stored[3] = viewOf({ ...web, ...fields })
    main.emit('entities.changed', { types: ['host'], ids: [web.id] })
  }
  await field('Notes').fill('mine')
  // None of these fields is edited in the form, so they are taken over without a warning. The
  // tmuxSession shows that settings are merged one by one.
  const theirs = { address: 'new.example.org', osId: 'debian', config: { ...web.config, tmuxSession: 'new' } }
  change({ ...theirs, updatedAt: 2 })
  // Waits until the records have been read again. Without this, the check for no alert could pass
  // before the change has arrived.
  await expect.poll(() => main.asked('entities.list').length).toBeGreaterThan(3)
  expect(page.getByRole('alert').query()).toBeNull()
  // Now both sides have changed the notes. Saving keeps the own text there and the other device's
  // values everywhere else.
  change({ ...theirs, updatedAt: 3, notes: 'theirs' })
  await expect.element(page.getByRole('alert')).toMatchTextContent('the other one stays as a copy')
  expect(await save()).toMatchObject({ ...theirs, notes: 'mine' })
})

test('the form of a host that another window moves to another vault goes on there', async () => {
  const team = vaultWith('edit')
  const { main, stored, save } = await edit({ host: web }, { 'vaults.list': () => [vault, team] })
  await field('Notes').fill('mine')
  // The moved host has a new id and has lost its group and tags, which belong to the old vault.
  const moved = hostIn(team, { ...web, id: newId(), vaultId: team.id, parentGroupId: null, tagIds: [] })
  stored[3] = viewOf(moved)
  // The old id leads to the moved host only if the request asks to follow it; a plain request
  // finds nothing.
  main.answers['entities.get'] = ({ id, isFollowed }) => (id === web.id && isFollowed ? viewOf(moved) : null)
  main.emit('entities.changed', { types: ['host'], ids: [web.id, moved.id] })
  // This notice about the shared vault shows that the form has arrived there, so the save cannot
  // run too early.
  await expect.element(page.getByText(/^Everyone in/)).toBeVisible()
  expect(await save()).toMatchObject({ id: moved.id, vaultId: team.id, parentGroupId: null, notes: 'mine' })
})

test('a value that an earlier line of ~/.ssh/config overrides is reported at its field', async () => {
  const entry = { hostId: web.id, alias: 'web1', derived: false, file: '/home/al/.ssh/config', line: 3, version: '1' }
  const facts = { readOnly: false, identityFiles: [], identitiesOnly: false, notes: [] }
  const link = { enabled: true, path: entry.file, groupId: europe.id, error: null, missingIncludes: [] }
  const { saved, save } = await edit(
    { host: web },
    { 'sshConfig.state': () => ({ ...link, hosts: [{ ...entry, ...facts }] }) },
  )
  await field('SSH port').fill('2222')
  await field('Notes').fill('mine')
  await button('Save').click()
  await expect.element(field('SSH port')).toHaveAccessibleDescription(/earlier line/)
  await expect.element(field('SSH port')).toHaveFocus()
  // Unlike an invalid value, this one is found only after the save was sent: one entity was saved,
  // but the form stays open with the error.
  expect(saved()).toHaveLength(1)
  await field('SSH port').fill('')
  expect(await save()).toMatchObject({ notes: 'mine' })
})

test('renaming a folder keeps what another device has changed meanwhile', async () => {
  const { stored, save } = await edit({ group: production })
  await page.getByRole('textbox', { name: 'Name' }).fill('Live')
  // No event announces this change, so the save itself has to build on the version stored by then
  // and not on the one that was opened.
  stored[0] = viewOf({ ...production, config: { sshPort: 22, username: 'ops' } })
  expect(await save()).toMatchObject({ name: 'Live', config: { sshPort: 22, username: 'ops' } })
})

test('the form of a group that was deleted meanwhile says what saving does', async () => {
  const { main, stored, save } = await edit({ group: production })
  // The form must have loaded first, so that the deletion meets an open editor.
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toBeVisible()
  stored.splice(0, 1)
  main.emit('entities.changed', { types: ['group'], ids: [production.id] })
  await expect.element(page.getByRole('alert')).toMatchTextContent('This group was deleted.')
  // Saving brings the group back under its old id.
  expect(await save()).toMatchObject({ id: production.id, name: 'Production' })
})

// The same case for a new host and a new group, which differ in their required fields and in the
// label of the group picker.
test.each([
  [{ host: null }, ['Label', 'Address'], 'Group'],
  [{ group: null }, ['Name'], 'Parent group'],
] as const)('nothing new is saved into a group that was deleted meanwhile: %o', async (subject, names, parent) => {
  const { main, stored, saved, save } = await edit(subject, {}, production.id)
  for (const name of names) await page.getByRole('textbox', { name }).fill('new')
  stored.splice(0, 1)
  main.emit('entities.changed', { types: ['group'], ids: [production.id] })
  await button('Save').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('This group was deleted.')
  expect(saved()).toEqual([])
  await field(parent).click()
  // Without a group there is nothing left that could be missing, so the same draft can now be
  // saved.
  await page.getByRole('option', { name: 'No group' }).click()
  expect(await save()).toMatchObject({ parentGroupId: null })
})

test('a group cannot be moved into its own subgroup', async () => {
  const { saved } = await edit({ group: production })
  await field('Parent group').click()
  // Europe already lies in Production, so this choice would close a circle.
  await page.getByRole('option', { name: /Europe/ }).click()
  await button('Save').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('A group cannot be moved under its own descendant')
  expect(saved()).toEqual([])
})

test('retrying a cloud group after refused credentials does not create a second one', async () => {
  const refuse = () => Promise.reject(internalError('INTERNAL', 'Disk full'))
  const { main, save, saved } = await edit({ group: null }, { 'cloud.credentials.set': refuse })
  await page.getByRole('textbox', { name: 'Name' }).fill('AWS')
  await page.getByRole('switch').click()
  await field('Region').fill('eu-west-1')
  await field('Access key ID').fill('AKIA1')
  await button('Save').click()
  // An access key ID without its secret is refused before the credentials are sent.
  await expect.element(page.getByRole('dialog').getByRole('alert')).toMatchTextContent('Enter both')
  await field('Secret access key').fill('secret')
  await button('Save').click()
  // By now the group itself has been saved and only its credentials were refused, so the form
  // stays open for another try.
  await expect.element(page.getByRole('dialog').getByRole('alert')).toHaveTextContent('Disk full')
  main.answers['cloud.credentials.set'] = () => undefined
  // The retry has to reuse the id of the first save. Two saves with one id are one group; a fresh
  // id would leave a second one behind.
  expect(await save()).toMatchObject({ id: saved()[0]?.id, cloudSync: { enabled: true, regions: ['eu-west-1'] } })
  expect(saved()).toHaveLength(2)
})

test('a cloud group that a teammate syncs and edits can be edited without credentials', async () => {
  const cloudSync: CloudSyncConfig = { provider: 'aws-ec2', enabled: true, regions: ['eu-west-1'], refreshMinutes: 60 }
  // This device has no credentials for the group, which must not block edits to its other fields.
  const unset = { 'cloud.credentials.status': () => ({ configured: false }) }
  const group = { ...production, cloudSync }
  const { stored, save } = await edit({ group }, unset)
  await page.getByRole('textbox', { name: 'Name' }).fill('Live')
  await field('Name filter').fill('web-*')
  // The other side changes the interval while the filter is edited here. Both end up in the
  // result, so cloudSync is merged field by field and not replaced as a whole.
  stored[0] = viewOf({ ...group, cloudSync: { ...cloudSync, refreshMinutes: 5 } })
  expect(await save()).toMatchObject({ name: 'Live', cloudSync: { refreshMinutes: 5, filter: 'web-*' } })
})
