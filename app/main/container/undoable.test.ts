/*
 * Moves and deletes records through a window's IPC calls, undoes that, and checks what comes back
 * under which id. The first test keeps a terminal and a tunnel open on a real SSH server during
 * the move, the second follows one record by its old id, and the third covers snapshots and the
 * lock. The servers start once for the whole run, while each test starts an application of its
 * own.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import { type TestContainer, addTrustedHost, startContainer } from '../../../test/main/container.ts'
import { eventually, openRequest } from '../../../test/core/sessions.ts'
import { installation } from '../../../test/main/installation.ts'
import { groupIn, hostIn, vaultWith } from '../../../test/profile/records.ts'
import { type Echo, startEcho } from '../../../test/servers/echo.ts'
import { type SshServer, startSshServer } from '../../../test/servers/sshd.ts'

let server: SshServer
let echo: Echo
let main: TestContainer
// Both servers start side by side, and void drops the resulting array so that the hook resolves to
// nothing.
beforeAll(async () => void ([server, echo] = await Promise.all([startSshServer(), startEcho()])))
afterEach(() => main.close())
afterAll(() => {
  echo.stop()
  return server.stop()
})

test('what is open with a host follows it to another vault, and back when the move is undone', async () => {
  main = await startContainer()
  const { app } = main.container
  const host = await addTrustedHost(main, server)
  // With on-connect the tunnel comes up with the host's connection, so opening the terminal below
  // is enough to start it.
  const rule = await echo.ruleVia(host, 'local', { autoStart: 'on-connect' })
  await main.window.invoke('entities.save', { entity: rule })
  const team = { ...vaultWith('edit'), teamId: newId() }
  await app.store.upsertVault(team)

  const { sessionId } = await main.window.invoke('session.open', openRequest({ hostId: host.id }))
  const sessions = await main.container.sessions()
  const isUp = (ruleId: string) => eventually(() => sessions.forwards.get(ruleId).state === 'active')
  const isReady = () => eventually(() => sessions.find(sessionId)?.info()?.state === 'ready')
  await Promise.all([isUp(rule.id), isReady()])

  // Only the host is named, yet the rule that runs through it moves too: the map from old to new
  // ids holds both.
  const moveId = await main.window.invoke('entities.move', { ids: [host.id], targetVaultId: team.id })
  const { moved } = await main.window.until('entities.changed', (event) => event.moved !== undefined)
  const [newHostId, newRuleId] = [moved![host.id]!, moved![rule.id]!]
  await isUp(newRuleId)
  // The old id had reported active before, so its last state must be stopped, or a window would go
  // on showing a tunnel that now runs under the new id.
  expect(main.window.heard('fwd.state').findLast(({ ruleId }) => ruleId === rule.id)?.state).toBe('stopped')
  expect(sessions.find(sessionId)?.info()).toMatchObject({ hostId: newHostId, state: 'ready' })
  expect(await sessions.connections.forHost(newHostId)).toBeDefined()
  // The old record still leads to the tunnel although its id has changed, so the port it listens
  // on was kept.
  expect((await echo.through(rule, Buffer.from('still up'))).toString()).toBe('still up')

  // Neither the terminal nor the tunnel asks for anything after a lost connection.
  server.dropConnections()
  // The loss has to be noticed first. Otherwise isReady could pass on the state from before the
  // drop.
  await eventually(() => sessions.find(sessionId)?.info()?.state !== 'ready')
  await sessions.session(sessionId).reconnect()
  await Promise.all([isUp(newRuleId), isReady()])

  await main.window.invoke('entities.undoById', { undoId: moveId })
  await isUp(rule.id)
  expect(sessions.find(sessionId)?.info()).toMatchObject({ hostId: host.id, state: 'ready' })
  // A successful undo removes its own entry, so the same id works once.
  await expect(main.window.invoke('entities.undoById', { undoId: moveId })).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('an open form finds the record that has moved, and back, and no edit restores what was deleted', async () => {
  main = await startContainer()
  const { app } = main.container
  const { invoke } = main.window
  const team = { ...vaultWith('edit'), teamId: newId() }
  await app.store.upsertVault(team)
  const host = await app.entities.save(hostIn(await app.vaults.personal()))
  // Asks by the id the record had at first. With isFollowed the answer is the record wherever it
  // has moved to.
  const newest = () => invoke('entities.get', { id: host.id, isFollowed: true })

  const moveId = await invoke('entities.move', { ids: [host.id], targetVaultId: team.id })
  // A move gives the record a new id, so a plain lookup by the old one finds nothing.
  expect(await invoke('entities.get', { id: host.id })).toBeNull()
  const moved = (await newest())!
  expect(moved.vaultId).toBe(team.id)
  await invoke('entities.undoById', { undoId: moveId })
  expect(await newest()).toMatchObject({ id: host.id, vaultId: host.vaultId })

  const opened = (await newest())!
  // Carries the record as the form first saw it beside the changed one. On the second save that
  // first state is out of date, but the stored notes already equal the edit.
  const edit = { entity: Object.assign({}, opened, { notes: 'mine' }), opened }
  await invoke('entities.save', edit)
  // The same again is no clash.
  expect(await invoke('entities.save', edit)).toMatchObject({ id: host.id, notes: 'mine' })
  expect(await app.entities.listAll('host')).toHaveLength(1)
  await invoke('entities.delete', { ids: [host.id] })
  // The edit still holds the whole record, and saving it must not bring the deleted one back.
  await expect(invoke('entities.save', edit)).rejects.toMatchObject({ code: 'NOT_FOUND' })
  expect(await newest()).toBeNull()

  const restore = () => app.entities.save(host, { verbatim: true })
  await restore()
  await invoke('entities.move', { ids: [host.id], targetVaultId: team.id })
  // Now one record has the old id and another is its moved copy. The lookup must prefer the record
  // that really has the id over the trail of the move.
  await restore()
  expect(await newest()).toMatchObject({ id: host.id })
})

test('many records are deleted after a snapshot, and none come back once the application was locked', async () => {
  const here = await installation().start()
  const { app } = here.container
  const vault = await app.vaults.personal()
  // Twenty is exactly the number from which a deletion takes a snapshot first.
  const hosts = Array.from({ length: 20 }, () => hostIn(vault, { config: { password: 'hunter2' } }))
  for (const host of hosts) await app.entities.save(host)
  const ids = hosts.map(({ id }) => id)

  // One record is below that limit, so the list of snapshots stays empty.
  const first = await here.invoke('entities.delete', { ids: [ids[0]!] })
  expect(await here.invoke('snapshots.list')).toEqual([])
  await here.invoke('entities.undoById', { undoId: first! })
  const undoId = await here.invoke('entities.delete', { ids })
  // The count is still 20 because the snapshot is taken before the records go.
  expect(await here.invoke('snapshots.list')).toMatchObject([{ reason: 'delete', counts: { hosts: 20 } }])
  await here.invoke('entities.undoById', { undoId: undoId! })
  expect(await app.entities.get(ids[0]!)).toMatchObject({ config: { password: 'hunter2' } })

  const late = await here.invoke('entities.delete', { ids })
  const group = await app.entities.save(groupIn(vault))
  await here.invoke('lock.setPin', { pin: '1234' })
  // Whichever ends first, no undo may remain: the lock clears those already kept, and a deletion
  // that ends under the lock keeps none.
  const [later] = await Promise.all([here.invoke('entities.delete', { ids: [group.id] }), here.invoke('lock.lockNow')])
  // Unlocked before trying, so that the lock itself cannot be what refuses the two calls.
  await here.invoke('lock.unlock', { pin: '1234' })
  for (const undoId of [late!, later!])
    await expect(here.invoke('entities.undoById', { undoId })).rejects.toMatchObject({ code: 'NOT_FOUND' })
  expect(await app.entities.listAll('host')).toEqual([])
})
