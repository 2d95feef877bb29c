/*
 * Exercises port forwards through the IPC handlers of a whole installation, with real SSH and echo
 * servers on this computer. Most of the tests concern approval: which edits let a rule go on
 * starting by itself, and which make it wait for a person. They depend on how a record is written:
 * invoke('entities.save') counts as the person's own edit, whereas a save through the container or
 * the store stands for data that came from elsewhere. Tests of automatic start close the app and
 * start the same installation again.
 */
import { expect, onTestFinished, test } from 'vitest'
import { newId } from '#core-model/ids'
import type { ForwardKind } from '#core-model/records/forwards'
import { addTrustedHost } from '../../../test/main/container.ts'
import { installation } from '../../../test/main/installation.ts'
import { groupIn, hostIn, ruleFor, vaultWith } from '../../../test/profile/records.ts'
import { accepts, freePort } from '../../../test/servers/servers.ts'
import { eventually, openRequest } from '../../../test/core/sessions.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'
import { startEcho } from '../../../test/servers/echo.ts'

test('reading the state of forwards does not start the session services', async () => {
  const { invoke, container } = await installation().start()
  const host = hostIn(await container.app.vaults.personal())
  const rule = ruleFor(host)
  for (const record of [host, rule]) await container.app.entities.save(record)
  // Stopping a rule when no session services run must be harmless, and must not start them.
  await invoke('fwd.stop', { ruleId: rule.id })
  expect(await invoke('fwd.test', { ruleId: rule.id })).toEqual({ result: 'not-running' })
  // The rule is looked up before the check for running forwards, so the id of a host is refused
  // even though nothing runs.
  await expect(invoke('fwd.test', { ruleId: host.id })).rejects.toMatchObject({ code: 'NOT_FOUND' })
  expect(container.liveSessions).toBeUndefined()
})

test('testing a forward distinguishes a destination that sends data, a silent one and none', async () => {
  const [server, silent, main] = await Promise.all([startSshServer(), startEcho(), installation().start()])
  onTestFinished(() => {
    silent.stop()
    return server.stop()
  })
  const host = await addTrustedHost(main, server)
  // Takes one rule through its whole life: save, start, wait for active, test, stop. The second
  // test after the stop shows that a verdict is not remembered once the forward has ended.
  const verdictOn = async (kind: ForwardKind, fields = {}) => {
    const { id: ruleId } = await main.container.app.entities.save(await silent.ruleVia(host, kind, fields))
    await main.invoke('fwd.start', { ruleId })
    await main.until('fwd.state', (status) => status.ruleId === ruleId && status.state === 'active')
    const { result } = await main.invoke('fwd.test', { ruleId })
    await main.invoke('fwd.stop', { ruleId })
    expect(await main.invoke('fwd.test', { ruleId })).toEqual({ result: 'not-running' })
    return result
  }
  for (const kind of ['local', 'remote'] as const) {
    // An SSH server sends its identification line first, so the probe receives data and reports
    // reached. A free port has no listener and gives closed.
    expect(await verdictOn(kind, { destPort: server.port, bindAddress: '' })).toBe('reached')
    expect(await verdictOn(kind, { destPort: await freePort() })).toBe('closed')
  }
  // The echo server says nothing until it is spoken to, so a local forward to it is open but not
  // reached. A dynamic forward has no fixed destination and counts as reached.
  expect([await verdictOn('local'), await verdictOn('dynamic')]).toEqual(['open', 'reached'])
  await eventually(() => server.children().length === 0)
})

/**
 * Returns the installation itself along with the running app, so that a test can close main and
 * call app.start() again on the same data.
 */
async function withHost() {
  const app = installation()
  const [server, echo, main] = await Promise.all([startSshServer(), startEcho(), app.start()])
  onTestFinished(() => {
    echo.stop()
    return server.stop()
  })
  return { app, echo, main, host: await addTrustedHost(main, server) }
}

test('a rule starts automatically only if a person has saved or started it here in its current form', async () => {
  const { app, echo, main, host } = await withHost()
  const newRule = () => echo.ruleVia(host, 'remote', { autoStart: 'on-app-start' })
  const [saved, started, brought, replaced] = await Promise.all([newRule(), newRule(), newRule(), newRule()])
  // The rules called saved and replaced go through the handler, which records the person's
  // approval of their current form.
  for (const entity of [saved, replaced]) await main.invoke('entities.save', { entity })
  // Written directly to the vault, as a restore does.
  for (const rule of [started, brought, { ...replaced, destPort: 22 }]) await main.container.app.entities.save(rule)
  // Starting a rule by hand approves it as well, which is the only difference between started and
  // brought.
  await main.invoke('fwd.start', { ruleId: started.id })
  await main.close()

  const { until } = await app.start()
  // Passes over the state starting, because what matters is where each rule settles.
  const ends = [saved, started, brought, replaced].map(({ id }) =>
    until('fwd.state', ({ ruleId, state }) => ruleId === id && state !== 'starting'),
  )
  expect((await Promise.all(ends)).map(({ state }) => state)).toEqual([
    'active',
    'active',
    'needs-approval',
    'needs-approval',
  ])
})

test('a rule does not start automatically if the route to its host has changed', async () => {
  const { app, echo, main, host } = await withHost()
  const { entities } = main.container.app
  await main.invoke('entities.save', { entity: await echo.ruleVia(host, 'remote', { autoStart: 'on-app-start' }) })
  // The rule itself stays the same. Only its host gains a proxy, in a write that does not come
  // from the person, and that is enough to withdraw the approval.
  await entities.save({ ...host, config: { ...host.config, proxy: { type: 'socks5', host: '127.0.0.1', port: 1 } } })
  await main.close()
  const { until } = await app.start()
  expect(await until('fwd.state', ({ state }) => state !== 'starting')).toMatchObject({ state: 'needs-approval' })
})

test('a rule still starts automatically after the person has edited its host here', async () => {
  const { app, echo, main, host } = await withHost()
  await main.invoke('entities.save', { entity: await echo.ruleVia(host, 'remote', { autoStart: 'on-app-start' }) })
  // The same change of route, but made through the handler, so the approval follows the host to
  // its new address.
  await main.invoke('entities.save', { entity: { ...host, address: 'localhost' } })
  const known = (await main.container.app.entities.listAll('known_host'))[0]!
  // The server's key was trusted for 127.0.0.1. Without the renamed pattern, the connection to
  // localhost would meet an unknown host key and the rule could not become active unattended.
  await main.container.app.entities.save({ ...known, hostPattern: known.hostPattern.replace('127.0.0.1', 'localhost') })
  await main.close()
  const { until } = await app.start()
  expect(await until('fwd.state', ({ state }) => state !== 'starting')).toMatchObject({ state: 'active' })
})

test("a shared host and its forward go on without a question after the person's own edits, not after those of others", async () => {
  const { echo, main, host: own } = await withHost()
  const { app } = main.container
  const team = { ...vaultWith('edit'), teamId: newId() }
  await app.store.upsertVault(team)
  // The copy in the team vault gets an id of its own, so everything below uses hostId and not
  // own.id.
  const [hostId] = await main.invoke('entities.copy', { ids: [own.id], targetVaultId: team.id })
  const stored = async () => (await app.entities.find('host', hostId, team.id))!
  const rule = await echo.ruleVia(await stored(), 'local', { autoStart: 'on-connect' })
  await main.invoke('entities.save', { entity: rule })
  const sessions = await main.container.sessions()
  /** Returns the state of the forward. */
  const connect = async () => {
    const { sessionId } = await main.invoke('session.open', openRequest({ hostId: hostId! }))
    await eventually(() => sessions.find(sessionId)?.info()?.state === 'ready')
    // The connection adds osId to the stored host. Waiting for it keeps that write from
    // overlapping with the edits that follow, which are built from stored().
    await eventually(async () => (await stored()).osId)
    // Wrapping the status in an array lets find turn the states stopped and starting into
    // undefined, so that eventually tries again until the forward has settled.
    const { state } = await eventually(() =>
      [sessions.forwards.get(rule.id)].find((status) => !['stopped', 'starting'].includes(status.state)),
    )
    await sessions.forwards.stop(rule.id)
    await sessions.close(sessionId)
    return state
  }
  const config = { ...(await stored()).config, startupCommand: 'true' }

  expect(await connect()).toBe('active')
  // Three edits by the person in a row: the address and startup command of the host, the label of
  // the rule, and the known host for the new address.
  await main.invoke('entities.save', { entity: { ...(await stored()), address: 'localhost', config } })
  await main.invoke('entities.save', { entity: { ...rule, label: 'mine' } })
  const known = (await app.entities.listAll('known_host'))[0]!
  const hostPattern = known.hostPattern.replace('127.0.0.1', 'localhost')
  await main.invoke('entities.save', { entity: { ...known, hostPattern } })
  expect(await connect()).toBe('active')
  // One prompt in the whole test, about a new host key. None of the person's own edits led to a
  // question.
  expect(main.heard('prompt.request').map(({ kind }) => kind)).toEqual(['hostkey-new'])

  const { address, ...rest } = await stored()
  // Imitates a change by another member that arrives through sync: a different updatedBy, and
  // fromSync with a revision.
  await app.store.putItem({ ...rest, address: '127.0.0.2', updatedBy: newId() }, { fromSync: { revision: 1 } })
  const refused = main.invoke('fwd.start', { ruleId: rule.id })
  await expect(refused).rejects.toMatchObject({ code: 'FWD_NEEDS_APPROVAL' })
  // Confirms that the person's edit was in place before the other member's change replaced it.
  expect(address).toBe('localhost')
})

// The edit and the move run at the same time, so the approval has to survive whichever of them
// writes first.
test.each(['host', 'rule'])('a rule keeps its approval if its %s is edited while its group moves', async (edited) => {
  const { echo, main, host } = await withHost()
  const { app } = main.container
  const group = groupIn(await app.vaults.personal())
  await app.entities.save(group)
  const inGroup = { ...host, parentGroupId: group.id }
  const rule = await echo.ruleVia(host, 'local', { autoStart: 'on-app-start' })
  for (const entity of [inGroup, rule]) await main.invoke('entities.save', { entity })
  const team = { ...vaultWith('edit'), teamId: newId() }
  await app.store.upsertVault(team)

  // Either edit changes where the forward leads, so each would need a new approval if it were not
  // the person's own.
  const entity = edited === 'host' ? { ...inGroup, address: 'localhost' } : { ...rule, destPort: 1 }
  await Promise.all([
    main.invoke('entities.save', { entity }),
    main.invoke('entities.move', { ids: [group.id], targetVaultId: team.id }),
  ])
  // The rule is looked up by its new vault, since it moved along with the host in the group. An
  // approval of null means that there is nothing left to ask.
  const [moved] = await app.entities.list('port_forward_rule', team.id)
  expect(await main.invoke('fwd.approval', { ruleId: moved!.id })).toBeNull()
})

test('deleting a rule ends its forward, even if it is deleted with its host', async () => {
  const { echo, main, host } = await withHost()
  const rule = await main.container.app.entities.save(await echo.ruleVia(host, 'local'))
  await main.invoke('fwd.start', { ruleId: rule.id })
  // Only the id of the host is passed; the rule goes with it, and its forward must end without a
  // call of fwd.stop.
  await main.invoke('entities.delete', { ids: [host.id] })
  await main.until('fwd.state', ({ state }) => state === 'stopped')
  expect(await accepts(rule.bindPort)).toBe(false)
  await expect.poll(() => main.invoke('fwd.status')).toEqual([])
})
