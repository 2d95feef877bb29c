import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { PullView, PushView } from '#contract/ipc/views/fleet'
import { internalError } from '#core-model/errors'
import type { DevicePolicies } from '#core-model/policy/policy-catalogue'
import { hostIn, tagIn } from '../../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import { PERSONAL, TEAM, chooseInMenu, entry, lastToast, openHostsScreen } from '../../../../../test/window/hosts.ts'
import { button } from '../../../../../test/window/kit.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import '../../prompts/index.ts'
import { inventoryCsv, inventoryRows } from './inventory.ts'

const prod = tagIn(PERSONAL, 'prod')
const [web, db] = [hostIn(PERSONAL, { label: 'web' }), hostIn(PERSONAL, { label: 'db', tagIds: [prod.id] })]
const line = { hostId: web.id, label: 'web', bytesDone: 0, totalBytes: 0 }
const dialog = page.getByRole('dialog')
/** Its message is for logs. */
const SILENT = {
  code: 1,
  kind: 'CONNECT_TIMEOUT',
  message: '',
  details: { fault: { kind: 'CONNECT_TIMEOUT', host: 'web' } },
}

const pushView = (status: PushView['hosts'][number]['status'], running: boolean, pushId = 'own'): PushView => ({
  pushId,
  fileName: 'motd',
  localPath: '/motd',
  remoteDir: '~',
  conflict: 'replace',
  startedAt: 1,
  running,
  hosts: [{ ...line, status, ...(status === 'failed' && { error: SILENT }) }],
})
const pullView = (host: Pick<PullView['hosts'][number], 'status' | 'totalBytes'>, zip: PullView['zip']): PullView => ({
  pullId: 'own',
  fileName: 'log',
  remotePath: '/log',
  capBytes: 1,
  zipPath: '/log.zip',
  startedAt: 1,
  zip,
  running: zip === 'waiting',
  hosts: [{ ...line, ...host }],
})

async function openPush() {
  const main = await openHostsScreen([web, db, prod], {
    'dialog.openFile': () => ({ canceled: false, paths: ['/motd'] }),
  })
  await chooseInMenu('web', 'Push a file…')
  await expect.element(button('Push to 1 host')).toBeDisabled()
  await button('Choose file…').click()
  return main
}

async function openPull() {
  const main = await openHostsScreen([web], {
    'dialog.saveFile': () => ({ canceled: false, path: '/log.zip' }),
    'pull.start': () => pullView({ status: 'waiting', totalBytes: 0 }, 'waiting'),
    'pull.forget': () => {},
  })
  await chooseInMenu('web', 'Pull a file…')
  await page.getByRole('textbox', { name: 'File on the hosts' }).fill('/var/')
  await expect.element(button('Pull from 1 host')).toBeDisabled()
  await page.getByRole('textbox', { name: 'File on the hosts' }).fill(' /var/log ')
  return main
}

test('a push that ends before its request is answered is shown as ended, and so is its retry', async () => {
  const main = await openPush()
  const endsAtOnce = (status: 'failed' | 'done') => () => {
    main.emit('push.state', pushView(status, false))
    main.emit('push.state', pushView('uploading', true, 'other'))
    return pushView('waiting', true)
  }
  main.answers['push.start'] = endsAtOnce('failed')
  main.answers['push.retry'] = endsAtOnce('done')
  await page.getByRole('textbox', { name: 'Folder on the hosts' }).fill(' ')
  await button('Push to 1 host').click()
  await expect.element(dialog).toMatchTextContent('webFailed: web did not answer in time.')
  expect(main.asked('push.start')).toEqual([
    { hostIds: [web.id], localPath: '/motd', remoteDir: '~', conflict: 'replace' },
  ])
  expect(await seriousFindings()).toEqual([])
  await button('Try 1 host again').click()
  await expect.element(dialog).toMatchTextContent('webDoneClose')
})

test('a tag rule is sent as a rule, and its hosts are selected when switching back', async () => {
  const main = await openPush()
  main.answers['push.start'] = () => Promise.reject(internalError('VALIDATION', 'No host has these tags now'))
  await page.getByRole('radio', { name: 'By tag rule' }).click()
  await expect.element(button('Push to 0 hosts')).toBeDisabled()
  await dialog.getByRole('button', { name: 'prod' }).click()
  await button('Push to 1 host').click()
  await expect.element(page.getByRole('alert')).toMatchTextContent('No host has these tags now')
  expect(main.asked('push.start')).toMatchObject([{ tagRule: { tagIds: [prod.id], match: 'any' } }])
  expect(await seriousFindings()).toEqual([])

  await page.getByRole('radio', { name: 'Pick hosts' }).click()
  await expect.element(dialog.getByRole('checkbox', { name: 'db' })).toBeChecked()
  await expect.element(dialog.getByRole('checkbox', { name: 'web' })).not.toBeChecked()
  await page.getByRole('radio', { name: 'By tag rule' }).click()
  await expect.element(dialog).toMatchTextContent('Matches 1 host right now: db')
})

test('a tag rule names first the hosts that a colleague has added', async () => {
  const added = hostIn(PERSONAL, { label: 'zeta', tagIds: [prod.id] })
  const known = Array.from({ length: 6 }, (_, at) => hostIn(PERSONAL, { label: `db${at}`, tagIds: [prod.id] }))
  await openHostsScreen([prod, web, added, ...known], { 'fleet.newHosts': () => [added.id] })
  await chooseInMenu('web', 'Push a file…')
  await page.getByRole('radio', { name: 'By tag rule' }).click()
  await dialog.getByRole('button', { name: 'prod' }).click()
  await expect.element(dialog).toMatchTextContent('Matches 7 hosts right now: zeta (new), db0, db1, db2, db3, db4, …')
})

test('selecting more hosts than a request allows shows an error at their list', async () => {
  await openHostsScreen([db, ...Array.from({ length: 500 }, () => hostIn(PERSONAL, { label: 'other' }))])
  await entry('db').click()
  await userEvent.keyboard('{Control>}a{/Control}')
  await chooseInMenu('db', 'Pull a file…')
  await page.getByRole('textbox', { name: 'File on the hosts' }).fill('/log')
  await expect.element(page.getByRole('alert')).toMatchTextContent('Up to 500 hosts')
  await expect.element(button('Pull from 501 hosts')).toBeDisabled()
})

test('a question by a host during a pull has a button that cancels the whole pull', async () => {
  const main = await openPull()
  main.answers['pull.cancel'] = () => {}
  await button('Pull from 1 host').click()
  await expect.element(button('Cancel pull')).toBeVisible()
  const round = { name: '', instruction: '', prompts: [{ prompt: 'Password:', echo: false }], canSave: false }
  const hop = { connId: 'c', hop: 0, label: 'web', username: 'ada', jobId: 'own' }
  const payload = { ...round, ...hop, kind: 'password' } as const
  main.emit('prompt.request', { promptId: 'p', kind: 'auth', payload })
  await page.getByRole('dialog', { name: /web/ }).getByRole('button', { name: 'Cancel pull' }).click()
  expect(main.asked('pull.cancel')).toEqual([{ pullId: 'own' }])
})

test('in a low window, toasts do not cover the buttons of a tall dialog', async () => {
  const { innerWidth, innerHeight } = window
  onTestFinished(() => page.viewport(innerWidth, innerHeight))
  await page.viewport(900, 600)
  await openPull()
  toast({ title: 'Moved', action: { label: 'Undo', onSelect() {} } })
  const boxOf = (name: string) => button(name).element().getBoundingClientRect()
  await expect.poll(() => boxOf('Undo').bottom < boxOf('Pull from 1 host').top).toBe(true)
})

test('a finished pull is forgotten when its dialog closes', async () => {
  const main = await openPull()
  await page.getByRole('combobox', { name: 'Largest file to fetch' }).click()
  await page.getByRole('option', { name: '1 GB' }).click()
  await button('Pull from 1 host').click()
  await expect.element(button('Cancel pull')).toBeVisible()
  expect(main.asked('pull.start')).toMatchObject([{ remotePath: '/var/log', capBytes: 2 ** 30, zipPath: '/log.zip' }])
  main.emit('pull.state', pullView({ status: 'too-large', totalBytes: 2 ** 30 + 1 }, 'empty'))
  await expect.element(dialog).toMatchTextContent('nothing was saved.webToo large (1025 MiB)Close')
  expect(main.asked('pull.forget')).toEqual([])
  await dialog.getByRole('button', { name: 'Close' }).click()
  await expect.poll(() => main.asked('pull.forget')).toEqual([{ pullId: 'own' }])
})

test.each([
  ['done', 'written', 'success', 'Saved to /log.zip'],
  ['too-large', 'empty', 'warning', 'No file was fetched, so nothing was saved. · web: Too large (1 MiB)'],
] as const)(
  'a pull that goes on without its dialog is forgotten when it ends (%s)',
  async (status, zip, variant, description) => {
    const main = await openPull()
    await button('Pull from 1 host').click()
    await dialog.getByRole('button', { name: 'Close' }).click()
    await expect.element(dialog).not.toBeInTheDocument()
    expect([main.asked('pull.forget'), main.asked('pull.cancel')]).toEqual([[], []])
    main.emit('pull.state', pullView({ status, totalBytes: 1 }, zip))
    expect(main.asked('pull.forget')).toEqual([{ pullId: 'own' }])
    expect(lastToast()).toMatchObject({ description, variant })
  },
)

test('an archive that could not be written can be written again, and is an error after the dialog has closed', async () => {
  const main = await openPull()
  const failed = pullView({ status: 'done', totalBytes: 1 }, 'failed')
  await button('Pull from 1 host').click()
  await expect.element(button('Cancel pull')).toBeVisible()
  main.emit('pull.state', failed)
  await expect.element(dialog.getByRole('alert')).toMatchTextContent('Could not write /log.zip')
  main.answers['pull.retry'] = () => pullView({ status: 'done', totalBytes: 1 }, 'waiting')
  await button('Try again').click()
  await button('Close').click()
  await expect.element(dialog).not.toBeInTheDocument()
  main.emit('pull.state', failed)
  expect(lastToast()).toMatchObject({ variant: 'error' })
})

test('the inventory is exported as CSV without formulas', () => {
  const known = hostIn(PERSONAL, { label: 'a, b', address: 'a', osId: 'debian', osVersion: '12', osArch: 'x86_64' })
  const other = hostIn(PERSONAL, { label: '=1', address: 'b' })
  // No date: a teammate's device may have sent any number.
  const lastUsed = { [known.id]: 1500, [other.id]: Number.MAX_SAFE_INTEGER }
  const rows = inventoryRows([known, other], new Map(Object.entries(lastUsed)), ({ label }) => label)
  expect(inventoryCsv(rows).split('\r\n')).toEqual([
    'host,address,os,version,arch,lastSeen',
    "'=1,b,,,,",
    '"a, b",a,Debian,12,x86_64,1970-01-01T00:00:01.500Z',
    '',
  ])
})

test.each([
  ['blocked', '1 host is left out: the policy of Ops', ['web']],
  ['allowed', 'connected to it.Host', ['shared', 'web']],
])('the hosts of a team are exported only if its policy is loaded and allows it: %s', async (value, note, labels) => {
  const policies = Promise.withResolvers<DevicePolicies>()
  const main = await openHostsScreen([web, hostIn(TEAM, { label: 'shared' })], {
    'policy.device': () => policies.promise,
    'dialog.saveFile': () => ({ canceled: false, path: '/all.csv' }),
    'dialog.saveText': () => {},
  })
  await page.getByRole('button', { name: 'More actions' }).first().click()
  await page.getByRole('menuitem', { name: 'Inventory' }).click()
  await expect.element(dialog).toMatchTextContent('1 host is left out: a team policy')
  expect(await seriousFindings()).toEqual([])
  const items = [{ key: 'export.plaintext', mode: 'locked', value } as const]
  policies.resolve({ teams: [{ teamId: TEAM.teamId!, teamName: 'Ops', items }], personalOptIn: [] })
  await expect.element(dialog).toMatchTextContent(note)
  await button('Export CSV').click()
  await expect.poll(lastToast).toMatchObject({ variant: 'success' })
  const [written] = main.asked('dialog.saveText')
  expect(written!.text.match(/^\w+/gm)).toEqual(['host', ...labels])
})
