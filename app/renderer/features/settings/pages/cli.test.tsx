/*
 * Walks through the life of a command line token in the settings window, against a fake main
 * process. The handlers share one array, so a created token shows up in the next list and a
 * revoked one is gone from it.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { CliTokenView } from '#contract/ipc/views/cli'
import { openSettings } from '../../../../../test/window/settings.ts'

const DAY = 86_400_000
const STATUS = {
  endpoint: '/run/cli.sock',
  command: '/opt/velmarch/cli/velmarch-cli',
  isInstalled: false,
  error: 'Another Velmarch is already running: it answers the command line',
  defaultFolder: '/home/ann/Downloads/Velmarch',
}

test('a token is created with the selected permissions, shown once, and revoked after a confirmation', async () => {
  const tokens: CliTokenView[] = []
  // The list handler answers with a copy, so later changes to the array do not alter an answer
  // already given.
  const main = await openSettings('cli', {
    'cli.status': () => STATUS,
    'cli.tokens.list': () => [...tokens],
    'cli.tokens.create': ({ ttlMs, folder = null, ...token }) => {
      const view = { ...token, id: '1', createdAt: 1, expiresAt: 1 + ttlMs, lastUsedAt: null, folder, expired: true }
      tokens.push(view)
      // The secret appears in this answer alone; the listed view does not contain it.
      return { token: 'vlm_secret', view }
    },
    'cli.tokens.revoke': () => void tokens.pop(),
  })
  await expect.element(page.getByText(/^The command cannot reach this app right now/)).toBeVisible()
  await expect.element(page.getByText(STATUS.command)).toBeVisible()

  await page.getByRole('button', { name: 'New token' }).click()
  const create = page.getByRole('button', { name: 'Create token' })
  // Submits the empty form on purpose, to bring up the name error.
  await create.click()
  await expect.element(page.getByText('Give the token a name.')).toBeVisible()
  await page.getByRole('textbox', { name: 'Token name' }).fill(' Backup ')
  // This click clears the box, as the scopes expected below do not include it. Read-only by itself
  // then does not count as a permission.
  await page.getByRole('checkbox', { name: 'List hosts' }).click()
  await page.getByRole('checkbox', { name: 'Read-only' }).click()
  await expect.element(page.getByText(/^Choose at least one thing/)).toBeVisible()
  await page.getByRole('checkbox', { name: 'Copy files (SFTP)' }).click()
  await expect.element(page.getByRole('textbox', { name: 'Folder for files' })).toHaveValue(STATUS.defaultFolder)
  await create.click()

  await expect.element(page.getByText('vlm_secret')).toBeVisible()
  // The name arrives without its surrounding spaces, and the lifetime is 30 days although the test
  // did not choose one.
  expect(main.asked('cli.tokens.create')).toEqual([
    { name: 'Backup', scopes: ['read-only', 'sftp'], ttlMs: 30 * DAY, folder: STATUS.defaultFolder },
  ])
  // Escape must not close the view with the secret: the Done button still has to be there for the
  // next step.
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Done' }).click()
  await expect.element(page.getByText('vlm_secret')).not.toBeInTheDocument()

  await page.getByRole('group', { name: 'Backup' }).getByRole('button', { name: 'Revoke' }).click()
  // Scoped to the dialog, because the token's own button has the same name.
  await page.getByRole('dialog').getByRole('button', { name: 'Revoke' }).click()
  await expect.element(page.getByText(/^No tokens yet/)).toBeVisible()
})
