/*
 * Starts work that cannot end by itself in time and checks how it is named, both while it runs and
 * after a restart. The first test closes the application in the middle of four kinds of work and
 * reads the notifications of the next start on the same folder. The second asks unfinishedWork
 * directly, for everything and then for single terminals or file channels. The long sleeps and
 * pauses keep the work open, so each step waits for a visible sign of progress before the next.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { eventually, openRequest } from '../../../test/core/sessions.ts'
import { containerForTest } from '../../../test/main/container.ts'
import { containerWithHosts } from '../../../test/main/files.ts'
import { snippetIn } from '../../../test/profile/records.ts'
import { homeOf, startSshServer } from '../../../test/servers/sshd.ts'
import { asRoot as test } from '../../../test/system/as-root.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import type { Closing } from './sessions.ts'
import { unfinishedWork } from './unfinished.ts'

test('the next start tells what was cut short', async () => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const dir = temporaryFolder()
  // The second container below gets the same folder, which is how it learns what the first one
  // left.
  const { container, window, invoke, until, addHost, addSlowHost, close } = await containerWithHosts({ dir })
  const { entities, vaults } = container.app
  const labels = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h']
  const hostIds = await Promise.all(labels.map((label) => addHost(server, { label })))
  const personal = await vaults.personal()
  const snippet = await entities.save(snippetIn(personal, { name: 'Upgrade', script: 'sleep 600' }))
  // Six hosts, of which four run at once: a to d start, while e and f still wait when the
  // application closes.
  await invoke('fleet.run.start', { snippetId: snippet.id, values: {}, hostIds: hostIds.slice(0, 6) })
  await eventually(async () =>
    (await unfinishedWork(container)).some(({ kind, names }) => kind === 'hosts' && names.length === 4),
  )
  // Without pastes, each line is typed once the one before has ended.
  writeFileSync(join(homeOf(server), '.inputrc'), 'set enable-bracketed-paste off')
  // The first line leaves a file as a sign and then sleeps, so the second is still untyped at the
  // close and the snippet counts as begun but not finished.
  const typed = await entities.save(snippetIn(personal, { name: 'Restart', script: 'touch begun; sleep 600\ntrue' }))
  const { results } = await invoke('snippets.runOnHosts', { snippetId: typed.id, values: {}, hostIds })
  // The other terminals are yet to be shown.
  const sessionId = results[0]!.sessionId!
  // Showing the terminal of host a lets the snippet start there. On b to h it never runs, which
  // gives the two lists expected for Restart.
  await invoke('session.shown', { sessionId })
  await eventually(() => existsSync(join(homeOf(server), 'begun')))
  const macro = await entities.save(snippetIn(personal, { name: 'Dialog', script: 'pause 600s', kind: 'macro' }))
  await invoke('macro.start', { snippetId: macro.id, sessionId, values: {} })
  const remotePath = join(homeOf(server), 'big')
  // Large enough, on a slow host, to be still under way at the close, and well below the cap of
  // 100,000,000 bytes.
  writeFileSync(remotePath, Buffer.alloc(10_000_000))
  const slow = await addSlowHost(server)
  const zipPath = join(dir, 'fetched.zip')
  const pull = { hostIds: [slow.hostId], remotePath, zipPath, capBytes: 100_000_000 }
  await container.files.pull.start(pull, window.pageId)
  // Some bytes must have arrived, or the host would not count as started.
  await until('pull.state', ({ hosts }) => hosts[0]!.bytesDone > 0)
  await close()

  const next = await containerForTest({ dir })
  // Gives false until the fourth notification is there, then the snapshot itself, which ends the
  // waiting and is returned.
  const { items } = await eventually(async () => {
    const snapshot = await next.container.notifications.hub.snapshot()
    return snapshot.items.length > 3 && snapshot
  })
  // Sorted by title, since the order in which the notifications arrive is not part of the check.
  expect(items.toSorted((one, other) => one.title.localeCompare(other.title))).toMatchObject([
    { title: 'big did not finish', body: expect.stringMatching(/^It had started on: [^,]+\.$/) },
    { title: 'Dialog did not finish', body: 'It had started on: a.' },
    {
      title: 'Restart did not finish',
      body: 'Velmarch closed before it ran on: b, c, d, e, f, g, h. It had started on: a.',
    },
    {
      title: 'Upgrade did not finish',
      body: 'Velmarch closed before it ran on: e, f. It had started on: a, b, c, d.',
    },
  ])
})

test('whatever has not come to its end is named, also what still waits', async () => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const { container, invoke, dir, addHost, addSlowHost } = await containerWithHosts()
  const { entities, vaults } = container.app
  const personal = await vaults.personal()
  const snippet = async (script: string, kind: 'command' | 'macro') =>
    (await entities.save(snippetIn(personal, { script, kind }))).id
  // Turns the list into names by kind, sorted because hosts may start in varying order. A kind
  // without work has no key, so an empty object means that nothing is unfinished.
  const work = async (closing?: Closing) =>
    Object.fromEntries((await unfinishedWork(container, closing)).map(({ kind, names }) => [kind, names.toSorted()]))

  const hostIds = await Promise.all(['a', 'b', 'c', 'd', 'e', 'f'].map((label) => addHost(server, { label })))
  const openAt = async (hostId: string) => (await invoke('session.open', openRequest({ hostId }))).sessionId
  const [first, second] = [await openAt(hostIds[0]!), await openAt(hostIds[1]!)]
  // The macro can only type into a terminal that is ready for it.
  for (const id of [first, second])
    await eventually(() => !container.liveSessions!.session(id).keyboard.typingProblem())
  // Open terminals alone are no unfinished work.
  expect(await work()).toEqual({})

  // The pause comes first, so the macro still has its text to send throughout the test.
  const snippetId = await snippet('pause 600s\nsend typed', 'macro')
  await invoke('macro.start', { snippetId, sessionId: first, values: {} })
  await invoke('session.recording.start', { sessionId: second, input: false })
  await invoke('fleet.run.start', { snippetId: await snippet('sleep 600', 'command'), values: {}, hostIds })
  // The key is missing until the first host has started, hence the optional access. Four running
  // of six leaves e and f waiting.
  await eventually(async () => (await work())['hosts']?.length === 4)
  expect(await work()).toEqual({
    macros: ['a'],
    recordings: ['b'],
    hosts: ['a', 'b', 'c', 'd'],
    waiting: ['e', 'f'],
  })
  // Closing one terminal names just what ends with it. The fleet run also uses host a, but does
  // not depend on this terminal and is left out.
  expect(await work({ sessionIds: [first], sftpIds: [] })).toEqual({ macros: ['a'] })
  expect(await work({ sessionIds: [second], sftpIds: [] })).toEqual({ recordings: ['b'] })

  const { hostId } = await addSlowHost(server)
  const { sftpId } = await invoke('sftp.open', { hostId })
  const file = join(homeOf(server), 'big')
  writeFileSync(file, Buffer.alloc(10_000_000))
  const { xferId } = await invoke('xfer.start', {
    src: { target: { kind: 'sftp', sftpId }, paths: [file] },
    dst: { target: { kind: 'local' }, dir },
    conflict: 'replace',
  })
  // Only the channel is to be closed, so the macro, the recording and the fleet run stay out of
  // the answer.
  const files = { sessionIds: [], sftpIds: [sftpId] }
  expect(await work(files)).toEqual({ transfers: ['big'] })
  await invoke('xfer.pause', { xferId })
  // It can go on after the next start.
  expect(await work(files)).toEqual({})
})
