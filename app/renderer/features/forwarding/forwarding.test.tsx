/*
 * Runs the forwarding screen in a browser with scripted IPC answers, and checks both what it shows
 * and what it asks for. openRules opens the window with two vaults, one host in each and one rule
 * per host. A test overrides single answers, may swap them later through main.answers, pushes
 * events with main.emit and reads the recorded requests with main.asked. The records at the top
 * are shared by the tests, so a variant is made by spreading one into a new object, not by
 * changing it.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { FwdApproval, FwdStatus } from '#contract/ipc/views/forwards'
import { internalError } from '#core-model/errors'
import { hostIn, ruleFor, vaultWith, viewOf } from '../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../test/window/axe.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { LOCKED, UNLOCKED, openWindow } from '../../../../test/window/frame.tsx'
import { resolvedAlone } from '../../../../test/window/workspace.ts'
import { useToastStore } from '../../kit/layers/toast.ts'
import './index.ts'

/**
 * The second vault is view-only, which makes the gate host and its proxy rule read-only. The tests
 * of deleting and of creating a rule depend on that.
 */
const [own, theirs] = [vaultWith('owner'), vaultWith('view')]
const [web, locked] = [hostIn(own, { label: 'web' }), hostIn(theirs, { label: 'gate' })]
/**
 * The two ports differ so that a text shows which end it means: 5432 is the local one, 5433 the
 * destination. The loopback address ::1 is meant as seen from web, hence "web:5433" in the list.
 */
const database = ruleFor(web, { label: 'database', kind: 'local', bindPort: 5432, destHost: '::1', destPort: 5433 })
const proxy = ruleFor(locked, { label: 'proxy', autoStart: 'on-connect' })

/**
 * Matches only the start of the accessible name, so text after the rule name does not matter. The
 * name goes into the pattern unescaped.
 */
const row = (name: string) => page.getByRole('option', { name: new RegExp(`^${name}`) })
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * The extra fields are spread last, so they can also replace ruleId, which is how a status for
 * proxy is made.
 */
const status = (state: FwdStatus['state'], more?: Partial<FwdStatus>): FwdStatus => ({
  ruleId: database.id,
  state,
  activeConnections: 0,
  ...more,
})

/**
 * The answers of a test are spread last and win over the defaults. The list names proxy before
 * database, while the screen sorts by name, so database is the first row.
 */
const openRules = (answers: Answers = {}) =>
  openWindow({
    'vaults.list': () => [own, theirs],
    'entities.list': ({ type }) => [web, locked, proxy, database].filter((entity) => entity.type === type).map(viewOf),
    'fwd.status': () => [],
    ...answers,
  })

test('an event that arrives before the first answer is newer, and changes while locked are fetched afterwards', async () => {
  // Holds back the first status answer until the test has sent its event.
  const first = Promise.withResolvers<FwdStatus[]>()
  const main = await openRules({ 'fwd.status': () => first.promise })
  await expect.element(row('database')).toMatchTextContent('localhost:5432 → web:5433')
  main.emit('fwd.state', status('active', { boundPort: 5432, activeConnections: 2 }))
  // The late answer still says "starting" for database, which must lose to the "active" of the
  // event. No event came for proxy, so its status is taken from the answer. Waiting for proxy
  // first proves that the answer has arrived before database is checked.
  first.resolve([status('starting'), status('reconnecting', { ruleId: proxy.id, attempt: 3, maxAttempts: 10 })])
  await expect.element(row('proxy')).toMatchTextContent('attempt 3 of 10')
  await expect.element(row('database')).toMatchTextContent('Active :5432 · 2 connections')
  await row('database').click()
  expect(await seriousFindings()).toEqual([])

  main.emit('lock.state', LOCKED)
  // Replaced while locked and without an event, so "Stopped" can only come from asking again after
  // the unlock.
  main.answers['fwd.status'] = () => []
  main.emit('lock.state', UNLOCKED)
  await expect.element(row('database')).toMatchTextContent('Stopped')
})

test('approving starts the rule, and does not stop one that was started meanwhile', async () => {
  const target = { label: 'web', address: web.address, port: 22, hostKeys: [] }
  const approval: FwdApproval = { ...database, ruleId: database.id, key: 'k', exposed: true, shared: false, target }
  const main = await openRules({
    'fwd.start': () => Promise.reject(internalError('FWD_NEEDS_APPROVAL', 'Approve it')),
    'fwd.approval': () => approval,
    'fwd.approve': () => undefined,
  })
  // The double click asks for a start, which is refused with FWD_NEEDS_APPROVAL, and that brings
  // up the dialog.
  await row('database').dblClick()
  await expect.element(page.getByRole('dialog')).toMatchTextContent('through web to [::1]:5433')
  // The rule becomes active while the dialog is open. Approving must then still ask for a start;
  // treating it as a toggle would stop the forward.
  main.emit('fwd.state', status('active'))
  main.answers['fwd.start'] = () => status('active')
  await button('Approve and start').click()
  // One request comes from the double click, the second from the approval.
  await expect.poll(() => main.asked('fwd.start')).toHaveLength(2)
  expect(main.asked('fwd.approve')).toEqual([{ ruleId: database.id, key: 'k' }])
  expect(main.asked('fwd.stop')).toEqual([])
})

test('a refused start shows its reason at the rule, without moving the next one, until a new state is reported', async () => {
  const main = await openRules({
    'fwd.start': () => Promise.reject(internalError('FWD_BIND_IN_USE', 'Taken', { port: 5433 })),
  })
  // Measured before the refusal, since a row that grew with its message would push the next one
  // down.
  const height = row('database').element().clientHeight
  // includeHidden also finds a switch that is left out of the accessibility tree.
  await row('database').getByRole('switch', { includeHidden: true }).click()
  await expect.element(row('database').getByRole('alert')).toHaveTextContent('Port 5433 is already in use')
  expect(row('database').element().clientHeight).toBe(height)
  // The reason stands at the rule, so it must not appear as a toast as well.
  expect(useToastStore.getState().toasts).toEqual([])
  // The reported state replaces the refusal. Its text follows from the kind of the error, not from
  // the message "Link lost".
  main.emit('fwd.state', status('error', { error: { code: 1, kind: 'CONNECTION_LOST', message: 'Link lost' } }))
  await expect.element(row('database').getByRole('alert')).toHaveTextContent('The connection was lost.')
})

test('a forward that runs as before an edit says so, and is restarted with a button', async () => {
  const main = await openRules({
    'fwd.status': () => [status('active', { outdated: true })],
    'fwd.stop': () => undefined,
    'fwd.start': () => status('active'),
  })
  await expect.element(row('database').getByRole('alert')).toMatchTextContent('has changed since this forward started')
  await row('database').click()
  await button('Restart').click()
  await expect.element(button('Restart')).not.toBeInTheDocument()
  // Compares two separate lists, so it proves one request of each sort for this rule, but not
  // which came first.
  expect([main.asked('fwd.stop'), main.asked('fwd.start')]).toEqual([
    [{ ruleId: database.id }],
    [{ ruleId: database.id }],
  ])
})

test('a selection with a view-only rule cannot be deleted', async () => {
  const main = await openRules({ 'entities.delete': () => undefined })
  await row('database').click()
  // Selects both rules and tries to delete them. The selection has to survive that, as the next
  // line checks.
  await userEvent.keyboard('{Control>}a{/Control}{Delete}')
  await expect.element(page.getByRole('toolbar', { name: 'Selection' })).toHaveTextContent('2 selected')
  // Home goes to the first row, database, which is editable, so this time Delete leads to the
  // dialog.
  await userEvent.keyboard('{Home}{Delete}')
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  // Expects exactly one request, which also proves that the earlier Delete with both rules
  // selected sent none.
  await expect.poll(() => main.asked('entities.delete')).toEqual([{ ids: [database.id] }])
})

test('a new rule is saved in the vault of the only editable host, and a refused save keeps the form', async () => {
  const main = await openRules({ 'entities.save': () => Promise.reject(internalError('VALIDATION', 'No room')) })
  await button('New rule').click()
  await page.getByRole('radio', { name: /^Local/ }).click()
  // End moves to the last kind in the radio group, which is saved as "dynamic" below.
  await userEvent.keyboard('{End}')
  await page.getByLabelText('Rule name', { exact: true }).fill(' socks ')
  await button('Create rule').click()
  // The port was left empty, so the form is not sent and the focus goes to the missing field. The
  // keys typed next land there.
  await expect.element(page.getByLabelText('Local port', { exact: true })).toHaveFocus()
  await userEvent.keyboard('1081{Enter}')
  await expect.element(page.getByRole('dialog').getByRole('alert')).toHaveTextContent('No room')
  // The default keeps the destructuring from throwing if nothing was saved, so that the
  // expectation below fails with a readable difference instead.
  const [{ entity } = { entity: {} }] = main.asked('entities.save')
  expect(entity).toMatchObject({ label: 'socks', kind: 'dynamic', bindPort: 1081, hostId: web.id, vaultId: own.id })
  // A dynamic forward has no fixed destination, so no field of the local kind chosen first may be
  // left over.
  expect(entity).not.toHaveProperty('destHost')
})

test('editing a rule keeps what another device has changed meanwhile', async () => {
  // The stored rule has another destHost than the "::1" in the list. The save must combine the
  // port 5555 from the form with "db.internal" from here; sending all values of the listed rule
  // would undo the other change.
  const main = await openRules({
    'entities.get': () => viewOf({ ...database, destHost: 'db.internal' }),
    'entities.save': ({ entity }) => viewOf(entity) as never,
  })
  await row('database').click()
  await button('Edit').click()
  await page.getByLabelText('Local port', { exact: true }).fill('5555')
  await button('Save').click()
  await expect
    .poll(() => main.asked('entities.save').map(({ entity }) => entity))
    .toMatchObject([{ id: database.id, bindPort: 5555, destHost: 'db.internal' }])
})

test('a rule says until when it is stopped, and on which machine its destination is', async () => {
  await openRules()
  // Follows from autoStart "on-connect" together with the name of the rule's host.
  await expect.element(row('proxy')).toMatchTextContent('Stopped until you next connect to gate')
  await row('database').click()
  await expect.element(page.getByText('localhost:5433 on web')).toBeVisible()
})

test('the ssh command follows its host to a new address', async () => {
  const main = await openRules({ 'hosts.resolve': () => resolvedAlone({ ...web, config: { username: 'al' } }) })
  await row('database').click()
  // A locator is evaluated anew at each use, so the same one also finds the changed command later.
  const command = page.getByText(/^ssh -N/)
  await expect.element(command).toMatchTextContent(`al@${web.address}`)
  const { promise, resolve } = Promise.withResolvers<void>()
  // Holds back the new lists until hosts.resolve has been asked again, so the address changes only
  // after that request. Only these lists contain "moved", since hosts.resolve is still answered
  // from the old host.
  main.answers['entities.list'] = async ({ type }) => {
    await promise
    return type === 'host' ? [viewOf({ ...web, address: 'moved' })] : [viewOf(database)]
  }
  main.emit('entities.changed', { types: ['host'], ids: [web.id] })
  await expect.poll(() => main.asked('hosts.resolve')).toHaveLength(2)
  resolve()
  await expect.element(command).toMatchTextContent('al@moved')
})
