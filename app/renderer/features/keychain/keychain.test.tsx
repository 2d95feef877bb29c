import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import type { Entity } from '#core-model/records/entities'
import {
  certificateFor,
  groupIn,
  hostIn,
  identityIn,
  keyIn,
  vaultWith,
  viewOf,
} from '../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../test/window/axe.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { LOCKED, UNLOCKED, openWindow } from '../../../../test/window/frame.tsx'
import { button } from '../../../../test/window/kit.tsx'
import { dialogButton, field, option, recordAnswers } from '../../../../test/window/records.ts'
import { requestIntent } from '../../state/intents.ts'
import './index.ts'

const [own, theirs] = [vaultWith('owner'), vaultWith('view')]
const team = { ...vaultWith('edit'), teamId: crypto.randomUUID() }
const stored = { hasPrivateKey: true }
const work = { ...keyIn(own, { label: 'work' }), ...stored }
const home = { ...keyIn(own, { label: 'home', ca: { maxValiditySec: 36_000, lastSerial: '0' } }), ...stored }
const shared = { ...keyIn(team, { label: 'shared', fingerprintSha256: 'SHA256:shared' }), ...stored }
const fixed = { ...keyIn(theirs, { label: 'fixed', publicKey: '' }), ...stored }
const ops = { ...identityIn(own, { label: 'ops', keyId: work.id }), hasPassword: true }
const RECORDS = [
  work,
  home,
  shared,
  fixed,
  ops,
  certificateFor(work),
  hostIn(own, { config: { identityId: ops.id } }),
  hostIn(own, { config: { keyId: home.id } }),
  // References into another vault lead nowhere.
  hostIn(team, { config: { keyId: home.id } }),
  identityIn(team, { keyId: work.id }),
]
const PARSED = {
  kind: 'private',
  keyType: 'ed25519',
  bits: 256,
  publicKey: 'ssh-ed25519 AAAA',
  fingerprintSha256: 'SHA256:read',
  comment: '',
  encrypted: false,
} as const

const open = (answers: Answers = {}, records: Entity[] = RECORDS) =>
  openWindow({ ...recordAnswers([own, team, theirs], records), ...answers })
const section = (name: string) => page.getByRole('radio', { name }).click()
const shows = (text: string) => expect.element(page.getByText(text, { exact: false }).first()).toBeVisible()
const isClosed = () => expect.poll(() => document.querySelector('[role=dialog]:not([data-lock-root])')).toBeNull()

test('deleting keys lists what uses them to log in', async () => {
  const main = await open()
  await option('work').click()
  await expect.element(button('ops (root)')).toBeVisible()
  expect(await seriousFindings()).toEqual([])
  await option('home').click({ modifiers: ['Control'] })
  await userEvent.keyboard('{Delete}')
  await shows('Used by 1 identity and 2 hosts.')
  await dialogButton('Delete').click()
  await expect.poll(() => main.asked('entities.delete')).toEqual([{ ids: [home.id, work.id] }])
})

test('the login of a group counts as used by the group and by the hosts that inherit it', async () => {
  const top = groupIn(own, { name: 'top', config: { identityId: ops.id } })
  const inner = groupIn(own, { parentGroupId: top.id })
  const heir = hostIn(own, { parentGroupId: inner.id })
  const withOwnKey = hostIn(own, { parentGroupId: top.id, config: { keyId: home.id } })
  await open({}, [work, home, ops, top, inner, heir, withOwnKey])
  await option('work').click()
  await expect.element(button('Group top')).toBeVisible()
  await userEvent.keyboard('{Delete}')
  await shows('Used by 1 identity, 1 group, and 1 host.')
  await dialogButton('Cancel').click()
  await section('Identities')
  await option('ops').click()
  await userEvent.keyboard('{Delete}')
  await shows('Used by 1 group and 2 hosts.')
})

test('a key is not shown as unused when the hosts cannot be loaded', async () => {
  await open({
    'entities.list': ({ type }) =>
      type === 'host' ? Promise.reject(new Error('No hosts today')) : type === 'key' ? [viewOf(work)] : [],
  })
  await option('work').click()
  await userEvent.keyboard('{Delete}')
  await expect.element(page.getByRole('dialog').getByText('No hosts today')).toBeVisible()
  await expect.element(dialogButton('Delete')).toBeDisabled()
})

test('the public key of a view-only key is derived once, and nothing offers to change or export it', async () => {
  const main = await open({ 'keys.derivePublic': () => ({ publicKey: 'ssh-ed25519 DERIVED' }) })
  requestIntent('keychain', { select: fixed.id })
  await shows('ssh-ed25519 DERIVED')
  const buttons = page.getByRole('region', { name: 'Details of fixed' }).getByRole('button').elements()
  expect(buttons.map(({ textContent }) => textContent)).toEqual(['Install on host…', 'Copy', 'Save as .pub file…'])
  expect(main.asked('keys.derivePublic')).toHaveLength(1)
})

test('generating a key sends only the options of its type, and explains the error of a security key', async () => {
  const main = await open({
    'keys.generate': () => Promise.reject(internalError('KEY_UNSUPPORTED', 'failed', { securityKey: 'noKey' })),
  })
  await button('Generate key').click()
  await field('Label').fill(' token ')
  await field('Type').click()
  await option('Ed25519 security key (FIDO2)').click()
  await field('Security key PIN').fill('1234')
  await dialogButton('Generate').click()
  await shows('No security key was found.')
  expect(await seriousFindings()).toEqual([])
  await field('Type').click()
  await option('RSA').click()
  await dialogButton('Generate').click()
  await expect
    .poll(() => main.asked('keys.generate'))
    .toEqual([
      {
        label: 'token',
        type: 'sk-ed25519',
        vaultId: own.id,
        application: 'ssh:',
        noTouchRequired: false,
        verifyRequired: false,
        pin: '1234',
      },
      { label: 'token', type: 'rsa', vaultId: own.id, bits: 4096 },
    ])
})

test('the lock clears a pasted key and its passphrase, and nothing else of the form', async () => {
  const main = await open({ 'keys.parse': () => ({ ...PARSED, encrypted: true }) })
  await button('Import key').click()
  await field('Label').fill('deploy')
  await field('Or paste the private key').fill('-----BEGIN OPENSSH PRIVATE KEY-----')
  await shows('SHA256:read')
  await field('Passphrase').fill('secret')
  const input = field('Passphrase').element()
  main.emit('lock.state', LOCKED)
  await expect.poll(() => input).toMatchObject({ value: '', defaultValue: '' })
  main.emit('lock.state', UNLOCKED)
  await dialogButton('Import').click()
  await shows('Paste or choose a private key.')
  await expect.element(field('Label')).toHaveValue('deploy')
})

test('a passphrase that the lock has cleared must be entered again: no key is made without it', async () => {
  const main = await open({ 'keys.generate': () => viewOf(work) })
  await button('Generate key').click()
  await field('Label').fill('deploy')
  await field('Passphrase').fill('secret')
  main.emit('lock.state', LOCKED)
  await expect.poll(() => document.querySelector('[type=password]')).toHaveProperty('value', '')
  main.emit('lock.state', UNLOCKED)
  await dialogButton('Generate').click()
  await shows('Cleared when Velmarch locked.')
  await field('Passphrase').fill('secret')
  await dialogButton('Generate').click()
  await expect
    .poll(() => main.asked('keys.generate'))
    .toEqual([{ label: 'deploy', type: 'ed25519', vaultId: own.id, passphrase: 'secret' }])
})

test('dropped files replace a slow paste; a wrong public key or passphrase stops the import', async () => {
  const slow = Promise.withResolvers<typeof PARSED>()
  const main = await open({
    'keys.parse': ({ data, filePath }) => {
      if (data) return slow.promise
      if (filePath === '/dropped/id') return { ...PARSED, fingerprintSha256: 'SHA256:file', encrypted: true }
      return {
        ...PARSED,
        kind: 'public',
        publicKey: filePath === '/dropped/id.pub' ? 'ssh-ed25519 AAAA me' : 'ssh-ed25519 BBBB',
      }
    },
    'keys.import': () => Promise.reject(internalError('KEY_PASSPHRASE_WRONG')),
  })
  function drop(...names: string[]) {
    const dataTransfer = new DataTransfer()
    for (const name of names) dataTransfer.items.add(new File([], name))
    dialogButton('Choose key files…')
      .element()
      .dispatchEvent(new DragEvent('drop', { bubbles: true, dataTransfer }))
  }
  await button('Import key').click()
  await field('Or paste the private key').fill('-----BEGIN OPENSSH PRIVATE KEY-----')
  drop('id', 'other.pub')
  await shows('These two files do not belong together')
  slow.resolve(PARSED)
  await field('Passphrase').fill('wrong')
  await shows('SHA256:file')
  await userEvent.keyboard('{Enter}')
  drop('id.pub')
  await shows('Public key id.pub matches.')
  await field('Passphrase').click()
  await userEvent.keyboard('{Enter}')
  await shows('Wrong passphrase. Try again.')
  expect(main.asked('keys.import')).toEqual([
    { filePath: '/dropped/id', label: 'id', passphrase: 'wrong', publicKey: 'ssh-ed25519 AAAA me', vaultId: own.id },
  ])
})

test('a team that forbids unencrypted exports requires a passphrase; the window is protected meanwhile', async () => {
  const items = [{ key: 'export.plaintext', mode: 'locked', value: 'blocked' } as const]
  const main = await open({
    'policy.device': () => ({ teams: [{ teamId: team.teamId, teamName: 'Ops', items }], personalOptIn: [] }),
    'keys.copyPrivate': () => {},
  })
  await option('shared').click()
  await button('Export private key…').click()
  await dialogButton('I understand, continue').click()
  await shows('Ops blocks exports without encryption')
  await expect.element(dialogButton('Copy')).toBeDisabled()
  await field('Passphrase for the file (optional)').fill('secret')
  await expect.element(dialogButton('Copy')).toBeDisabled()
  await field('Confirm passphrase').fill('secret')
  await dialogButton('Copy').click()
  await isClosed()
  expect(main.asked('keys.copyPrivate')).toEqual([{ keyId: shared.id, passphrase: 'secret' }])
  await expect.poll(() => main.asked('window.setContentProtection')).toEqual([{ enabled: true }, { enabled: false }])
})

test('an export asks for its file once, and writes nothing after it was cancelled', async () => {
  const chosen = Promise.withResolvers<{ canceled: false; path: string }>()
  const main = await open({ 'dialog.saveFile': () => chosen.promise })
  await option('work').click()
  await button('Export private key…').click()
  await dialogButton('I understand, continue').click()
  await dialogButton('Save to file…').dblClick()
  await dialogButton('Cancel').click()
  chosen.resolve({ canceled: false, path: '/keys/work' })
  await option('home').click()
  expect(main.asked('dialog.saveFile')).toHaveLength(1)
  expect(main.asked('keys.exportPrivate')).toEqual([])
})

test('renaming an identity keeps a key that was assigned elsewhere meanwhile', async () => {
  const records: Entity[] = [ops, work, home]
  const main = await open({}, records)
  await section('Identities')
  await option('ops').click()
  await button('Edit…').click()
  await field('Label').fill('admins')
  records[0] = { ...ops, keyId: home.id }
  await dialogButton('Save').click()
  await expect.poll(() => main.asked('entities.save')).toMatchObject([{ entity: { label: 'admins', keyId: home.id } }])
})

test('an identity keeps its password unless it is replaced or removed', async () => {
  const main = await open()
  await section('Identities')
  await option('ops').click()
  const edits = [
    () => field('Label').fill('admins'),
    () => field('New password').fill('new'),
    () => field('Remove the saved password').click(),
  ]
  for (const edit of edits) {
    await button('Edit…').click()
    await edit()
    await dialogButton('Save').click()
    await isClosed()
  }
  expect(main.asked('entities.save').map(({ entity }) => 'password' in entity && entity.password)).toEqual([
    false,
    'new',
    null,
  ])
})

test('a pasted certificate finds its key, and is saved in the vault of that key', async () => {
  const validBefore = Date.UTC(2031, 6, 1, 12, 30, 15)
  const said = {
    certType: 'host' as const,
    serial: '7',
    principals: ['a', 'b'],
    validAfter: 0,
    validBefore,
    caFingerprintSha256: 'SHA256:ca',
  }
  const main = await open({
    'keys.parseCert': ({ data }) => ({
      ...said,
      keyId: 'name',
      publicKeyFingerprintSha256: data.endsWith('BBBB') ? 'SHA256:of nobody' : 'SHA256:shared',
      criticalOptions: {},
      extensions: [],
      expired: false,
    }),
  })
  await section('Certificates')
  await button('Attach certificate…').click()
  await field('Certificate').fill('ssh-ed25519-cert-v01@openssh.com BBBB')
  await shows('were read from the certificate')
  await dialogButton('Attach').click()
  await shows('None of your keys matches this certificate')
  await field('Certificate').fill('ssh-ed25519-cert-v01@openssh.com AAAA')
  await expect.element(page.getByText('None of your keys matches')).not.toBeInTheDocument()
  await dialogButton('Attach').click()
  await expect
    .poll(() => main.asked('entities.save'))
    .toMatchObject([{ entity: { ...said, keyId: shared.id, vaultId: team.id, keyIdField: 'name' } }])
})

test('signing rejects an address range with host bits, and a host certificate has no user options', async () => {
  const main = await open({ 'ca.sign': () => ({ certificateId: work.id }) })
  await option('home').click()
  await button('Sign a certificate…').click()
  await field('Principals').fill('deploy, ubuntu deploy')
  await field('Allowed from').fill('10.0.0.1/8')
  await dialogButton('Sign').click()
  await expect.element(field('Allowed from')).toBeInvalid()
  await section('A host')
  await dialogButton('Sign').click()
  await expect
    .poll(() => main.asked('ca.sign'))
    .toEqual([
      {
        caKeyId: home.id,
        subjectKeyId: work.id,
        certType: 'host',
        principals: ['deploy', 'ubuntu'],
        validitySec: 8 * 3600,
        keyId: 'work',
      },
    ])
})

test('step-ca is set up from the list of its provisioners, with the fingerprint in the printed format', async () => {
  const main = await open({
    'stepca.provisioners': () => ({ provisioners: [{ name: 'people', type: 'OIDC' }] }),
    'stepca.setup': () => {},
  })
  await option('work').click()
  await button('Set up step-ca…').click()
  await field('CA address').fill('http://ca.example.com')
  await field('Root fingerprint').fill(Array(32).fill('AB').join(':'))
  await dialogButton('Load provisioners').click()
  await expect.element(field('CA address')).toBeInvalid()
  await field('CA address').fill('https://ca.example.com')
  await dialogButton('Load provisioners').click()
  await field('Principals').fill('ann')
  await dialogButton('Save').click()
  await isClosed()
  expect(main.asked('stepca.provisioners')).toHaveLength(1)
  expect(main.asked('stepca.setup')).toMatchObject([
    {
      config: { rootFingerprint: 'ab'.repeat(32), provisioner: 'people', provisionerType: 'OIDC', principals: ['ann'] },
    },
  ])
})

test('hardware keys have their own section if the core supports them', async () => {
  const chip = keyIn(own, { label: 'chip', keyType: 'hardware', hardware: { provider: 'enclave', handle: '1' } })
  const main = await open(
    {
      'app.info': () => ({ version: '1', platform: 'linux', coreVersion: '1', capabilities: ['hwkey'] }),
      'hwkey.generate': () => viewOf(chip),
      'hwkey.delete': () => Promise.reject(internalError('KEY_UNSUPPORTED')),
    },
    [chip],
  )
  await section('Hardware keys')
  await button('Generate hardware key').click()
  await userEvent.keyboard('second{Enter}')
  await isClosed()
  expect(main.asked('hwkey.generate')).toEqual([{ label: 'second', userPresence: true, vaultId: own.id }])
  await button('Delete').click()
  await dialogButton('Delete').click()
  await shows('This device has no supported secure hardware.')
})
