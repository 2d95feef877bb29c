/*
 * Tests which saved hosts a known-host pattern matches, first on HostLinks alone and then through
 * the screen in a test window. The tests share two saved hosts and three entries, one of which
 * lies in a vault that can only be viewed. Importing the index is what registers the screen.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { Host, KnownHost } from '#core-model/hosts/hosts'
import type { Vault } from '#core-model/records/entities'
import { base, groupIn, hostIn, vaultWith, viewOf } from '../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../test/window/axe.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { openWindow } from '../../../../test/window/frame.tsx'
import { button } from '../../../../test/window/kit.tsx'
import { dialogButton, option, recordAnswers } from '../../../../test/window/records.ts'
import { HostLinks } from './host-links.ts'
import './index.ts'

const [own, theirs] = [vaultWith('owner'), vaultWith('view')]
/**
 * The port is 22 even for a pattern that carries its own. The name on screen uses this field only
 * for plain names, so 'gate' becomes gate:22 while '[db.example.com]:2222' stays at 2222.
 */
const entryIn = (vault: Vault, hostPattern: string): KnownHost => ({
  ...base(vault),
  type: 'known_host',
  hostPattern,
  port: 22,
  keyType: 'ssh-ed25519',
  publicKey: 'AAAA',
  fingerprintSha256: 'SHA256:abc',
  marker: 'none',
})
/** The output of `ssh-keygen -H` for "web.example.com". */
const HASHED = '|1|JCW1HRV2UXiOjiyeQzOUUzNTo9A=|32QIg3C5RzTeutHvmwBWOU2n1TI='
const containers = groupIn(own, { config: { sshPort: 2222 } })
/**
 * The capital in the first address checks that case is ignored. The second host has no port of its
 * own and gets 2222 from its group.
 */
const hosts = [
  hostIn(own, { label: 'shop', address: 'Web.example.com' }),
  hostIn(own, { label: 'store', address: 'db.example.com', parentGroupId: containers.id }),
]
const [plain, hashed, shared] = [entryIn(own, '[db.example.com]:2222'), entryIn(own, HASHED), entryIn(theirs, 'gate')]

const open = (answers: Answers = {}) =>
  openWindow({ ...recordAnswers([own, theirs], [containers, ...hosts, plain, hashed, shared]), ...answers })
const shown = () =>
  page
    .getByRole('option')
    .elements()
    .map((row) => row.querySelector('.font-semibold')?.textContent)
const refuse = () => Promise.reject(internalError('UNAVAILABLE', 'The disk is full'))

// The first pattern finds nothing because a name without a port means 22, and the store host uses
// 2222. The second names the store first, yet the result follows the order of the saved hosts. The
// gate is the same for every host here, so only the way before the last '>' decides between the
// two routed patterns.
test.each([
  ['db.example.com', []],
  ['[db.example.com]:2222, WEB.example.com', ['shop', 'store']],
  ['*,!web.*', ['store']],
  ['gate>[db.example.com]:2222', ['store']],
  ['elsewhere>[db.example.com]:2222', []],
  [HASHED, ['shop']],
])('the pattern %s matches the hosts %j', async (pattern, labels) => {
  // Same address and port as the store host but in the other vault, so only the vault can keep
  // them apart.
  const stranger = hostIn(theirs, { label: 'stranger', address: 'db.example.com', config: { sshPort: 2222 } })
  const portOf = ({ config, parentGroupId }: Host) => (parentGroupId ? 2222 : (config.sshPort ?? 22))
  const linkedTo = async (vault: typeof own, personalVaultId?: string) => {
    const links = new HostLinks([...hosts, stranger], { portOf, gateOf: () => 'gate' }, personalVaultId)
    const linked = await links.find(entryIn(vault, pattern), new AbortController().signal)
    return linked?.map(({ label }) => label)
  }
  expect(await linkedTo(own)).toEqual(labels)
  expect(await linkedTo(theirs)).not.toContain('store')
  // With its vault as the personal one, the entry also reaches the other vault, so the stranger
  // appears wherever the store does.
  expect(await linkedTo(own, own.id)).toEqual(labels.includes('store') ? [...labels, 'stranger'] : labels)
})

test('a hashed entry is named after its saved host, and found by that name', async () => {
  await open()
  // The hashed entry comes first because rows are sorted by their pattern and not by the label
  // shown, which would put shop last.
  await expect.poll(shown).toEqual(['shop', 'db.example.com:2222', 'gate:22'])
  await option('shop').click()
  expect(await seriousFindings()).toEqual([])
  // Both words must match. All three entries have the key type, but only the hashed one has this
  // label in its text.
  await userEvent.keyboard('/ed25519 SHOP')
  await expect.poll(shown).toEqual(['shop'])
})

test('an entry names the hosts that lead to it, also by an inherited port', async () => {
  await open()
  await expect.element(option('db.example.com:2222')).toMatchTextContent('store')
})

test('a failed revocation keeps its confirmation open', async () => {
  const main = await open({ 'entities.save': refuse })
  await option('db.example.com:2222').click()
  await button('Always refuse').click()
  await dialogButton('Always refuse').click()
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  // From here on saving succeeds, so the second click in the same dialog can complete.
  Object.assign(main.answers, recordAnswers([own], [plain]))
  await dialogButton('Always refuse').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(main.asked('entities.save').at(-1)).toMatchObject({
    entity: { id: plain.id, marker: 'revoked', revokedFrom: 'none' },
  })
})

// The columns are the button, the marker in this window's list, and the marker and earlier marker
// already stored. In the second row, revoking again must keep 'cert-authority' as the earlier
// marker and not replace it with 'revoked'.
test.each([
  ['Trust', 'revoked', 'cert-authority', undefined],
  ['Always refuse', 'cert-authority', 'revoked', 'cert-authority'],
] as const)('%s does nothing after another window has done it', async (action, shown, marker, revokedFrom) => {
  const main = await openWindow({
    ...recordAnswers([own], [{ ...plain, marker: shown, revokedFrom: marker === 'revoked' ? undefined : marker }]),
    'entities.get': () => viewOf({ ...plain, marker, revokedFrom }),
  })
  await option('db.example.com:2222').click()
  await button(action).click()
  if (action === 'Always refuse') await dialogButton('Always refuse').click()
  await expect.poll(() => main.asked('entities.save')).toMatchObject([{ entity: { marker, revokedFrom } }])
})

test('a selection with entries of a view-only vault cannot be removed', async () => {
  const main = await open()
  await option('shop').click()
  await userEvent.keyboard('{Control>}a{/Control}{Delete}')
  await expect.element(page.getByRole('toolbar', { name: 'Selection' })).toHaveTextContent('3 selected')
  expect(page.getByRole('dialog').elements()).toEqual([])
  // Selects the first two rows, which both belong to the owned vault, so the same key now leads to
  // the confirmation.
  await userEvent.keyboard('{Home}{Shift>}{ArrowDown}{/Shift}{Delete}')
  await dialogButton('Forget').click()
  await expect.poll(() => main.asked('entities.delete')).toEqual([{ ids: [plain.id, hashed.id] }])
})

test('an entry for one way to a host says so, and the key is forgotten for all of them', async () => {
  const behind = entryIn(own, '[gate]:2200>[db.example.com]:2222')
  const other = { ...behind, id: newId(), keyType: 'ssh-rsa', publicKey: 'BBBB' }
  const main = await openWindow(recordAnswers([own], [containers, ...hosts, plain, behind, other]))
  // Two rows have this name. The key type breaks the tie, so the first is the ssh-ed25519 entry,
  // whose key the direct entry shares. The ssh-rsa entry has another key and must remain.
  await option('db.example.com:2222 through gate:2200').first().click()
  await userEvent.keyboard('{Delete}')
  await dialogButton('Forget').click()
  await expect.poll(() => main.asked('entities.delete')).toEqual([{ ids: [plain.id, behind.id] }])
})

test('a list that cannot be loaded is not shown as empty', async () => {
  const main = await open({ 'entities.list': refuse })
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  // Not before the click, since the window also reads the list again by itself.
  addEventListener('click', () => (main.answers['entities.list'] = () => []), { capture: true, once: true })
  // The capturing listener runs before the button's own handler, so the request made by this click
  // already gets the empty list.
  await button('Try again').click()
  await expect.element(page.getByText('No known hosts yet')).toBeVisible()
})
