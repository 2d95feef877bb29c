/*
 * Drives the logs page in a real browser against stubbed answers. openSettings takes a page name,
 * answers by channel and starting settings, and the tests compare the visible text with what was
 * stored or asked. A refused number must not lead to a settings.set request, a failed export must
 * leave the dialog usable, and syncing the logs of a shared vault must pass through a
 * confirmation.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { vaultWith } from '../../../../../test/profile/records.ts'
import { button } from '../../../../../test/window/kit.tsx'
import { dialogButton } from '../../../../../test/window/records.ts'
import { openSettings } from '../../../../../test/window/settings.ts'

const field = (name: string) => page.getByRole('textbox', { name })

// With 64 MB of storage, 80 passes the range of 1 to 100 and fails on the second check, against
// the storage. 1e1 would convert to 10, so it is the digits-only pattern that refuses it.
test.each([
  ['Largest recording (MB)', '0', 'A whole number from 1 to 100.'],
  ['Largest recording (MB)', '1e1', 'A whole number from 1 to 100.'],
  ['Largest recording (MB)', '80', 'At most the space for recordings (64 MB).'],
  ['Keep recordings for (days)', '3651', 'A whole number from 0 to 3650.'],
])('%s: %s is refused', async (name, text, problem) => {
  const main = await openSettings('logs', {}, { 'recording.storageMb': 64 })
  await field(name).fill(text)
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(problem)).toBeVisible()
  expect(main.asked('settings.set')).toEqual([])
})

test('reducing the space for recordings also reduces the size limit of one', async () => {
  const { stored } = await openSettings('logs')
  // The spaces must not matter: the range check trims them, and Number turns ' 32 ' into 32.
  await field('Space for recordings (MB)').fill(' 32 ')
  await userEvent.keyboard('{Enter}')
  await expect
    .element(page.getByText('Largest recording lowered to 32 MB to fit the space for recordings'))
    .toBeVisible()
  expect(stored).toMatchObject({ 'recording.storageMb': 32, 'recording.maxSizeMb': 32 })
})

test('the activity is saved to a chosen file, and an error keeps the dialog open', async () => {
  const main = await openSettings('logs', {
    'dialog.saveFile': ({ defaultPath }) => ({ canceled: false, path: `/home/ada/${defaultPath}` }),
    'activity.export': () => Promise.reject(internalError('INTERNAL', 'The disk is full')),
  })
  await page.getByText('Export my activity…').click()
  await page.getByRole('combobox', { name: 'File format' }).click()
  await page.getByRole('option', { name: /NDJSON/ }).click()
  await button('Export…').click()
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  // Replaced while the dialog is still open, so the second attempt shows that a retry works
  // without choosing the format again.
  main.answers['activity.export'] = () => ({ rows: 1, bytes: 100 })
  await dialogButton('Export…').click()
  await expect.element(page.getByText('1 entry exported')).toBeVisible()
  // Index 1 is the retry; index 0 holds the request that was rejected.
  expect(main.asked('activity.export')[1]).toMatchObject({ format: 'ndjson', path: expect.stringMatching(/\.ndjson$/) })
})

test('logs of a shared vault are only synced once the person knows who can read them', async () => {
  const team = { ...vaultWith('edit'), name: 'Operations', loggingEnabled: true }
  const { stored } = await openSettings('logs', { 'vaults.list': () => [team], 'logs.list': () => [] })
  const sync = page.getByRole('switch', { name: 'Sync session logs' })
  await sync.click()
  await expect.element(page.getByText(/everyone who uses Operations can read/)).toBeVisible()
  await dialogButton('Cancel').click()
  await expect.element(sync).not.toBeChecked()
  // Passes for false as well as for a key that was not stored.
  expect(stored['sync.syncLogs']).not.toBe(true)
  await sync.click()
  await dialogButton('Turn on').click()
  await expect.element(sync).toBeChecked()
  expect(stored['sync.syncLogs']).toBe(true)
})
