/*
 * Runs the ways of bringing hosts into the app in a browser: ssh_config import, network discovery,
 * tailnet import and cloud sync. Each test opens the hosts screen with stored records and scripted
 * answers for the main process, then acts through the visible controls. Results are read from the
 * page, the toasts, the stores and the recorded requests. Answers can be replaced during a test,
 * which lets one screen go through a failure and then a success.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { TailscaleDeviceView } from '#contract/ipc/views/data'
import { internalError } from '#core-model/errors'
import { errorWithText } from '#core-model/error-text'
import { newId } from '#core-model/ids'
import { groupIn, hostIn, tagIn, viewOf } from '../../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import { LOCKED } from '../../../../../test/window/frame.tsx'
import { PERSONAL, TEAM, chooseInMenu, lastToast, openHostsScreen } from '../../../../../test/window/hosts.ts'
import { button } from '../../../../../test/window/kit.tsx'
import { useIntents } from '../../../state/intents.ts'
import { closeDialog, useWorkspaceDialogs } from '../../../workspace/dialogs.ts'
import { useTabsStore } from '../../../workspace/tabs-store.ts'

const dialog = page.getByRole('dialog')

/**
 * Opens an entry of the Add menu, where the import and discovery dialogs start.
 */
async function add(label: string): Promise<void> {
  await button('Add').click()
  await page.getByRole('menuitem', { name: label }).click()
}

/**
 * A device that can be saved by its DNS name and reports Tailscale SSH. Tests override just the
 * fields that matter to them, and the id equals the host name.
 */
const peer = (hostName: string, fields: Partial<TailscaleDeviceView> = {}): TailscaleDeviceView => ({
  id: hostName,
  hostName,
  os: '',
  osId: null,
  online: null,
  self: false,
  tailscaleSsh: true,
  tags: [],
  dnsName: `${hostName}.ts.net`,
  ipv4: null,
  ipv6: null,
  ...fields,
})

// Two conflicts are given, one in each vault, but the toast counts one as already saved, since the
// import goes to the personal vault. The numbers add up: 5 hosts less 3 created and 1 saved leave
// 1 that could not be imported.
test('an ssh_config is imported without duplicates, and its toast leads to the missing keys', async () => {
  const draft = {
    source: 'ssh_config' as const,
    stats: { hosts: 5, groups: 0, rules: 0, skipped: 1 },
    warnings: [],
    keysToParse: [],
  }
  const main = await openHostsScreen([], {
    'dialog.openFile': () => ({ canceled: false, paths: ['/config'] }),
    'import.preview': () => ({
      previewId: 'p',
      draft,
      conflicts: [PERSONAL, TEAM].map(({ id }, n) => ({
        draftId: `d${n}`,
        existingId: newId(),
        vaultId: id,
        groups: [],
      })),
      extras: [],
    }),
    'import.commit': () => ({
      created: { host: 3 },
      updated: 0,
      skipped: 3,
      warnings: [errorWithText('IMPORT_keyFile', { path: '~/.ssh/id_work', host: 'a' }).toJSON()],
    }),
  })
  await button('Import SSH config…').click()
  await expect.poll(lastToast).toMatchObject({
    title: 'Imported 3 hosts, skipped 1 already saved. 1 host could not be imported.',
    description: 'This key file was not imported: id_work',
  })
  expect(main.asked('import.commit')).toMatchObject([{ choices: { perConflict: {}, targetVaultId: PERSONAL.id } }])
  // Kept now, because lastToast() moves on with the imports below, and the action of this toast is
  // tried at the end.
  const missing = lastToast()

  // Again 5 hosts are in the draft: 1 created and 1 already saved leave the 3 that the title
  // reports. The two created port forwards add the note that they stay off.
  const created = { host: 1, port_forward_rule: 2 }
  main.answers['import.commit'] = () => ({ created, updated: 0, skipped: 4, warnings: [] })
  await add('Import SSH config…')
  await expect.poll(lastToast).toMatchObject({
    title: expect.stringMatching(/^Imported 1 host, .* 3 hosts could not .* Port forwards .* stay off/),
  })

  // A promise that stays pending holds the import at its preview, so that the progress text can be
  // seen. Rejecting it then shows that the text goes away and an error takes its place.
  const slow = Promise.withResolvers<never>()
  main.answers['import.preview'] = () => slow.promise
  await add('Import SSH config…')
  await expect.element(page.getByText('Importing hosts…')).toBeVisible()
  slow.reject(internalError('VALIDATION', 'Too large'))
  await expect.element(page.getByText('Importing hosts…')).not.toBeInTheDocument()
  await expect.poll(lastToast).toMatchObject({ title: 'Could not import: Too large', variant: 'error' })
  // The action does not open the keychain directly but leaves an intent for it, which is what the
  // store shows.
  missing?.action?.onSelect()
  expect(useIntents.getState().pending).toEqual({
    keychain: { tab: 'keys', action: 'import' },
  })
})

// Sharing and extras are separate reasons to ask. The team vault has both, while the personal
// vault is asked about only because of the agent forwarding extra.
test('an import into a shared vault asks first, and does nothing if it is declined', async () => {
  const forwarding = { id: 'f', kind: 'agentForwarding' as const, name: 'web', addresses: ['web.example.com'] }
  const stats = { hosts: 2, groups: 0, rules: 0, skipped: 0 }
  const main = await openHostsScreen([hostIn(PERSONAL)], {
    'dialog.openFile': () => ({ canceled: false, paths: ['/config'] }),
    'import.preview': () => ({
      previewId: 'p',
      draft: { source: 'ssh_config', stats, warnings: [], keysToParse: [] },
      conflicts: [],
      extras: [forwarding],
    }),
    'import.commit': () => ({ created: { host: 2 }, updated: 0, skipped: 0, warnings: [] }),
  })
  const asked = () => useWorkspaceDialogs.getState().dialogs.find((dialog) => dialog.kind === 'confirmImport')
  // Takes the question from the store and answers it directly: undefined declines, and an array
  // holds the ids of the accepted extras.
  async function importInto(vaultName: string, answer: string[] | undefined) {
    await page.getByRole('combobox', { name: 'Vault' }).click()
    await page.getByRole('option', { name: vaultName }).click()
    await add('Import SSH config…')
    await expect.poll(asked).toBeDefined()
    const question = asked()!
    closeDialog(question)
    question.answer(answer)
    return question
  }
  expect(await importInto('Team', undefined)).toMatchObject({ sharing: { vaultName: 'Team', count: 2 } })
  expect(await importInto('Personal', ['f'])).toMatchObject({ extras: [forwarding], sharing: undefined })
  // The expected array has one entry, which also proves that the declined import into the team
  // vault sent no commit.
  await expect
    .poll(() => main.asked('import.commit'))
    .toMatchObject([{ choices: { targetVaultId: PERSONAL.id, extras: ['f'] } }])
})

// Port 2222 differs from the default, so it has to reach the host editor and the opened tab.
test('a discovered device can be connected to or saved, and the search ends with the dialog', async () => {
  const pi = { name: 'Pi', host: 'pi.local', address: '10.0.0.7', addresses: [], port: 2222, model: null }
  const devices = [{ ...pi, ssh: true, sftp: false, guessed: false }]
  const main = await openHostsScreen([], {
    'discovery.start': () => ({ state: 'scanning', devices, error: null }),
    'discovery.stop': () => ({ state: 'done', devices, error: null }),
  })
  await add('Find on this network…')
  await expect.element(dialog).toMatchTextContent('Searching… 1 device so far')
  // The failure still carries the device, so its row stays below the alert and can be saved in the
  // next step.
  main.emit('discovery.state', { state: 'failed', devices, error: { kind: 'NETWORK_UNREACHABLE', message: '' } })
  await expect.element(page.getByRole('alert')).toMatchTextContent('not on a network')
  expect(await seriousFindings()).toEqual([])
  await button('Save as host…').click()
  await expect.element(page.getByLabelText('SSH port', { exact: true })).toHaveDisplayValue('2222')
  // Compared with the number of starts instead of a fixed number, so the check holds even if the
  // effect runs more than once.
  expect(main.asked('discovery.stop')).toHaveLength(main.asked('discovery.start').length)
  await button('Cancel').click()

  // Saving closed the first dialog, so it is opened again for Connect. The null user name of the
  // link arrives in the tab as an empty string.
  await add('Find on this network…')
  await dialog.getByRole('button', { name: 'Connect' }).click()
  expect(Object.values(useTabsStore.getState().panes)).toMatchObject([
    { spec: { target: { quick: { username: '', address: '10.0.0.7', port: 2222 } } } },
  ])
})

test('devices of a tailnet are saved only once, even if the import fails half way', async () => {
  const tag = tagIn(PERSONAL, 'tailscale ssh')
  // The first host covers the device 'old' although the case differs. The second has the address
  // of 'a' but is in the other vault, so 'a' can still be imported.
  const saved = [hostIn(PERSONAL, { address: 'OLD.ts.net' }), hostIn(TEAM, { address: 'a.ts.net' })]
  // Of the seven devices, 'me' starts unpicked, 'old' is saved and 'plain' is unpicked below,
  // which leaves the four on the button. 'nowhere' has no address at all.
  const devices = [
    peer('me', { self: true }),
    peer('old'),
    peer('a', { ipv4: '100.0.0.1', ipv6: 'fd7a::1' }),
    peer('b', { ipv6: 'fd7a::2' }),
    peer('c'),
    peer('nowhere', { dnsName: null }),
    peer('plain', { tailscaleSsh: false }),
  ]
  // The second save fails: 'a' is stored, 'b' is not, and three devices stay picked. The second
  // try saves 'b' and 'c', hence the toast about 2 hosts.
  let requests = 0
  const main = await openHostsScreen([tag, ...saved], {
    'tailscale.devices': () => ({ devices, loginName: 'al' }),
    'entities.save': ({ entity }) =>
      ++requests === 2 ? Promise.reject(internalError('INTERNAL', 'Disk full')) : viewOf(entity),
  })
  await add('Import from Tailscale…')
  await button('Load devices').click()
  await expect.element(page.getByRole('checkbox', { name: 'Import old' })).toBeDisabled()
  // Off because 'plain' does not report Tailscale SSH. Once it is unpicked the mark turns on by
  // itself, and so the saved hosts carry the tag and the login name.
  await expect.element(page.getByRole('checkbox', { name: 'Mark as Tailscale SSH' })).not.toBeChecked()
  expect(await seriousFindings()).toEqual([])
  await page.getByRole('checkbox', { name: 'Import plain' }).click()
  await page.getByRole('radio', { name: 'Tailscale IP address' }).click()
  await button('Import 4 devices').click()
  await expect.element(page.getByRole('alert')).toMatchTextContent('Disk full')
  await button('Import 3 devices').click()
  await expect.poll(lastToast).toMatchObject({ title: 'Imported 2 hosts' })
  // 'b' appears twice, for its failed and its repeated save. With IP addresses chosen, IPv4 is
  // preferred to IPv6, and 'c', which has neither, falls back to its DNS name.
  expect(main.asked('entities.save').map(({ entity }) => entity)).toMatchObject(
    ['100.0.0.1', 'fd7a::2', 'fd7a::2', 'c.ts.net'].map((address) => ({
      address,
      tagIds: [tag.id],
      config: { username: 'al' },
    })),
  )
})

// The first request is refused and the second succeeds, which separates what happens on sending
// from what happens on an answer.
test('a Headscale server needs no tailnet name, and is remembered after it has answered; the lock clears its key', async () => {
  const main = await openHostsScreen([], {
    'tailscale.devices': () => Promise.reject(internalError('TAILSCALE_AUTH_FAILED', '')),
  })
  await add('Import from Tailscale…')
  await page.getByRole('radio', { name: 'Tailscale API' }).click()
  await page.getByRole('textbox', { name: 'Tailnet' }).fill('example.com')
  await page.getByLabelText('API key', { exact: true }).fill('key')
  // This address blocks loading. The next one is accepted despite the spaces around it, which are
  // gone in the stored setting.
  await page.getByRole('textbox', { name: 'Control server' }).fill('http://hs.example.com')
  await expect.element(button('Load devices')).toBeDisabled()
  await page.getByRole('textbox', { name: 'Control server' }).fill(' https://hs.example.com ')
  await button('Load devices').click()
  await expect.element(page.getByRole('alert')).toMatchTextContent('The API key was refused')
  // A refused key must not change the remembered control server.
  expect(main.asked('settings.set')).toEqual([])

  main.answers['tailscale.devices'] = () => ({ devices: [], loginName: 'al' })
  await button('Load devices').click()
  await expect.element(dialog).toMatchTextContent('No devices in this tailnet.')
  // The tailnet typed earlier is still in the draft, but it is sent empty once a Headscale address
  // is set.
  expect(main.asked('tailscale.devices')[1]).toMatchObject({ tailnet: '', apiKey: 'key' })
  expect(main.asked('settings.set')).toEqual([{ patch: { 'tailscale.controlUrl': 'https://hs.example.com' } }])
  // The dialog stays open on lock, so the emptied field can be checked directly.
  main.emit('lock.state', LOCKED)
  await expect.element(page.getByLabelText('API key', { exact: true })).toHaveValue('')
})

// The sync is made to fail, so that the toast shows both the general title and the reason with the
// provider's name.
test('a cloud group can be synced from its menu', async () => {
  const cloudSync = { enabled: true, provider: 'aws-ec2' as const, refreshMinutes: 60 }
  await openHostsScreen([groupIn(PERSONAL, { name: 'AWS', cloudSync })], {
    'cloud.group.sync': () => Promise.reject(internalError('CLOUD_API_ERROR', 'Refused')),
  })
  await chooseInMenu('AWS', 'Sync now')
  await expect.poll(lastToast).toMatchObject({
    title: 'Could not sync the cloud hosts',
    description: 'AWS did not return its instances: Refused',
  })
})
