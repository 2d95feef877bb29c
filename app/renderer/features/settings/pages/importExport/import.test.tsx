/*
 * Checks the import and the restore of a backup by driving the settings window in a browser. Each
 * window test supplies canned answers for the requests to the main process, acts through roles and
 * labels, and then checks what is shown, what was sent, or both. previewOf builds import previews,
 * and vaultPlan builds the vaults of a backup. The last test needs no window and calls
 * previewRequest directly.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ImportPreviewView } from '#contract/ipc/views/data'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { Answers } from '../../../../../../test/window/bridge.ts'
import { LOCKED } from '../../../../../../test/window/frame.tsx'
import { PERSONAL, TEAM, VIEWED, lastToast } from '../../../../../../test/window/hosts.ts'
import { openSettings } from '../../../../../../test/window/settings.ts'
import { type Source, previewRequest } from './source.ts'

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Serves import and restore alike. Created 3 + 1 gives the 4 of the import message; the 2 updated
 * make it the 6 of the restore toast.
 */
const REPORT = {
  created: { host: 3, group: 1 },
  updated: 2,
  skipped: 4,
  warnings: [{ code: 'ELSE', message: 'db was not written' }],
}

/** The team has all hosts of the file already. */
function previewOf(count: number, outsideFiles?: string[]): ImportPreviewView {
  // One id can stand in all conflicts, since PreviewStep does not read it.
  const existingId = newId()
  const hosts = Array.from({ length: count }, (_, n) => ({ draftId: `h${n}`, label: `web${n}`, address: '10.0.0.1' }))
  // Three draft ids name two key files: the path uses the first letter of the id, so b and b2
  // share /keys/b. The conflicts are all in TEAM, so for another vault the hosts are new.
  return {
    previewId: newId(),
    draft: {
      source: 'ssh_config',
      stats: { hosts: count, groups: 1, rules: 0, skipped: 0 },
      warnings: [],
      keysToParse: ['a', 'b', 'b2'].map((draftId) => ({ draftId, path: `/keys/${draftId[0]}` })),
      hosts,
    },
    conflicts: hosts.map(({ draftId }) => ({ draftId, existingId, vaultId: TEAM.id, groups: ['North', 'Web'] })),
    extras: [],
    outsideFiles,
  }
}

/**
 * Ends at the preview step. The answers of a test are spread last and so can replace the ones
 * given here.
 */
async function preview(answers: Answers) {
  const main = await openSettings('importExport', {
    'vaults.list': () => [VIEWED, PERSONAL, TEAM],
    'dialog.openFile': () => ({ canceled: false, paths: ['/config'] }),
    ...answers,
  })
  await button('Choose file…').click()
  // The click waits for the path to appear; pressing Preview earlier would find no file chosen.
  await page.getByText('/config', { exact: true }).click()
  await button('Preview').click()
  return main
}

async function choose(name: string, option: string) {
  await page.getByRole('combobox', { name, exact: true }).click()
  await page.getByRole('option', { name: option }).click()
}

test('only the hosts of the chosen vault are already saved: of 20,000, a few are rendered and all are answered', async () => {
  const main = await preview({ 'import.preview': () => previewOf(20_000), 'import.commit': () => REPORT })
  // Team is not the target yet, so all hosts are listed as new.
  await expect.element(page.getByRole('list', { name: '20000 hosts', exact: true })).toBeVisible()
  await expect.element(page.getByRole('checkbox', { name: '/keys/a' })).toBeChecked()
  await choose('Import into vault', 'Team')
  // Given before the answer for all, to show that a single answer survives it: h1 is still
  // "replace" in the commit.
  await choose('web1 · 10.0.0.1 · North › Web', 'Replace')
  await choose('20000 hosts are already saved', 'Duplicate')
  // The lists are virtual: the document holds few rows, while the commit below still covers
  // h19999.
  expect(document.querySelectorAll('[role=listitem]').length).toBeLessThan(50)
  await page.getByRole('checkbox', { name: '/keys/b' }).click()
  await button('Import').click()

  await expect.element(page.getByText('Imported 4, updated 2, skipped 4.')).toBeVisible()
  await expect.element(page.getByText('3 hosts · 1 group')).toBeVisible()
  await expect.element(page.getByText('db was not written')).toBeVisible()
  const { choices } = main.asked('import.commit')[0]!
  // Team is shared, so key files that were not clicked turn to false, /keys/a among them, though
  // it was ticked for the earlier vault. One click on /keys/b answers for b and b2.
  expect(choices).toMatchObject({ targetVaultId: TEAM.id, keys: { a: false, b: true, b2: true } })
  expect(choices.perConflict).toMatchObject({ h0: 'duplicate', h1: 'replace', h19999: 'duplicate' })
})

test('"Replace" for all leaves out hosts of other groups, which are added as new ones', async () => {
  const shown = previewOf(4)
  // h2 and h3 now lie elsewhere and are not moved, so their preset is "duplicate".
  for (const conflict of shown.conflicts.slice(2)) conflict.isElsewhere = true
  // This host has no conflict, so it is listed as new, with a path built from two nested groups.
  // The child group stands first in the list, so the path cannot depend on their order.
  shown.draft.hosts!.push({ draftId: 'new', parentDraftId: 'south', label: 'erp', address: '10.0.0.2' })
  shown.draft.groups = [
    { draftId: 'south', parentDraftId: 'all', name: 'South' },
    { draftId: 'all', parentDraftId: null, name: 'Customers' },
  ]
  const main = await preview({ 'import.preview': () => shown, 'import.commit': () => REPORT })
  await choose('Import into vault', 'Team')
  await expect.element(page.getByText('erp · Customers › South')).toBeVisible()
  await choose('2 hosts are already saved', 'Replace')
  // "Replace" for the other list has not reached the hosts elsewhere.
  await expect.element(page.getByRole('combobox', { name: /^web3 / })).toHaveTextContent('Duplicate')
  await choose('web2 · 10.0.0.1 · North › Web', 'Skip')
  await button('Import').click()
  await expect.poll(() => main.asked('import.commit')).toHaveLength(1)
  // h3 is absent because it kept its preset. h2 is sent, because "skip" differs from its preset.
  expect(main.asked('import.commit')[0]!.choices.perConflict).toEqual({ h0: 'replace', h1: 'replace', h2: 'skip' })
})

test('allowed files stay allowed, and a failed preview keeps the previous one', async () => {
  // The previews are handed out in order; the third request finds none left and is rejected.
  const previews = [previewOf(0, ['/etc/a']), previewOf(1, ['/etc/b'])]
  const main = await preview({
    'import.preview': () => previews.shift() ?? Promise.reject(internalError('VALIDATION', 'Too large')),
  })
  // This preview has no hosts, extras or known host keys, so there is nothing to import.
  await expect.element(button('Import')).toBeDisabled()
  await button('Read these files too').click()
  await expect.element(page.getByText('/etc/b')).toBeVisible()
  await button('Read these files too').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Too large')
  // The second preview is still shown, and its one host can be imported.
  await expect.element(button('Import')).toBeEnabled()
  // The first request leaves out the empty list. The third repeats /etc/a, although the preview on
  // screen asked only for /etc/b.
  expect(main.asked('import.preview').map(({ allowFiles }) => allowFiles)).toEqual([
    undefined,
    ['/etc/a'],
    ['/etc/a', '/etc/b'],
  ])
})

test('the reminder to choose a file disappears once one is chosen', async () => {
  await openSettings('importExport', { 'dialog.openFile': () => ({ canceled: false, paths: ['/config'] }) })
  // No path is entered yet, so runPreview stops before it sends a request.
  await button('Preview').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Choose a file to import.')
  await button('Choose file…').click()
  await expect.element(page.getByText('/config', { exact: true })).toBeVisible()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

const NOTHING = { hosts: 0, keys: 0, snippets: 0, total: 0 }
/**
 * The id of the extra contains the vault's name, so a request shows which vault an allowed extra
 * belongs to.
 */
const vaultPlan = (name: string, isShared: boolean, isHere = true) => ({
  id: name,
  name,
  isShared,
  isHere,
  add: { ...NOTHING, hosts: 2, total: 2 },
  change: NOTHING,
  remove: NOTHING,
  removeIds: [],
  extras: [{ id: `agent of ${name}`, kind: 'agentForwarding' as const, name: 'web', addresses: ['web.example.com'] }],
})

test('restoring a backup first shows what it would do, and allows only what is ticked', async () => {
  const main = await openSettings('importExport', {
    'dialog.openFile': () => ({ canceled: false, paths: ['/backup'] }),
    'import.backupPreview': () => ({
      previewId: 'p',
      vaults: [vaultPlan('Mine', false), vaultPlan('Ops', true)],
      refused: 0,
    }),
    'import.backup': () => REPORT,
  })
  await page.getByLabelText('Password of the backup to restore', { exact: true }).fill('x')
  await button('Restore from backup').click()
  const forwarding = page.getByRole('checkbox', { name: /web.example.com/ })
  await expect.element(forwarding).not.toBeChecked()
  await page.getByRole('checkbox', { name: /Also restore Ops/ }).click()
  // The extras of both vaults can match here; the last one is that of Ops, as the request below
  // confirms.
  await forwarding.last().click()
  await button('Restore').click()

  await expect.element(page.getByText('db was not written')).toBeVisible()
  // Only the shared vault is named. The extra of Mine was not ticked, so it is not in the request.
  expect(main.asked('import.backup')).toEqual([{ previewId: 'p', vaultIds: ['Ops'], extras: ['agent of Ops'] }])
  expect(lastToast()).toMatchObject({ title: 'Restored 6 items', variant: 'warning' })
})

test('a backup that changes only shared vaults is not restored before one of them is chosen', async () => {
  await openSettings('importExport', {
    'dialog.openFile': () => ({ canceled: false, paths: ['/backup'] }),
    'import.backupPreview': () => ({
      previewId: 'p',
      vaults: [vaultPlan('Ops', true), vaultPlan('Labs', true, false)],
      refused: 3,
    }),
  })
  await page.getByLabelText('Password of the backup to restore', { exact: true }).fill('x')
  await button('Restore from backup').click()
  await expect.element(page.getByText(/^3 items cannot be restored/)).toBeVisible()
  // Both vaults are shared, and neither is ticked yet.
  await expect.element(button('Restore')).toBeDisabled()
  await page.getByRole('checkbox', { name: /Also restore Ops.*undone for everyone/ }).click()
  await expect.element(button('Restore')).toBeEnabled()
  // Labs differs from Ops in isHere, and its label tells that its content goes to the person's own
  // vault.
  await expect.element(page.getByRole('checkbox', { name: /Also restore Labs.*added to your own vault/ })).toBeVisible()
})

test('a mistyped backup password is named as the reason, and can be corrected until the lock clears it', async () => {
  const main = await openSettings('importExport', {
    'dialog.openFile': () => ({ canceled: false, paths: ['/backup'] }),
    'import.backupPreview': () => Promise.reject(internalError('CRYPTO_DECRYPT_FAILED', 'AEAD decryption failed')),
  })
  await page.getByLabelText('Password of the backup to restore', { exact: true }).fill('x')
  await button('Restore from backup').click()
  // The title speaks of the password instead of repeating the error's own text.
  await expect.poll(lastToast).toMatchObject({ title: expect.stringMatching(/^The password does not open/) })
  const password = page.getByLabelText('Password of the backup to restore', { exact: true })
  // The failed attempt keeps the entry, so it can be corrected; the lock state sent next empties
  // it.
  await expect.element(password).toHaveValue('x')
  main.emit('lock.state', LOCKED)
  await expect.element(password).toHaveValue('')
})

// In the second case JSON does not offer the registry, so the request falls back to the file.
test.for<[Partial<Source>, object]>([
  [
    { kind: 'csv', mode: 'paste' },
    { kind: 'csv', content: ' text', mapping: { Host: 'label' } },
  ],
  [
    { kind: 'json', mode: 'registry' },
    { kind: 'json', path: '/file' },
  ],
])('only the fields of the chosen source are sent: %o', ([chosen, request]) => {
  // All fields are filled in both cases, so the request shows which are left out. The heading for
  // label is trimmed and the blank one for port dropped, while the content keeps its leading
  // space.
  const entered = { path: '/file', content: ' text', headings: { label: ' Host ', port: ' ' } }
  expect(previewRequest({ kind: 'csv', mode: 'file', ...entered, ...chosen }, [])).toEqual(request)
})
