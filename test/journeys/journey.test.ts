/*
 * Takes one user's journey through the application's container and three SSH servers: logins
 * through a jump host, files, a forward, a dropped connection, a transfer with an edit, an
 * archive, tmux and the final quit. Requests go out through `invoke` and `send`, and `until` and
 * `heard` watch the events that come back. The steps build on each other: the session id, the
 * forwarding rule and the file sent to the hosts are used again further down, so their order
 * matters. `asked` collects the id of each answered prompt, which lets the end show that no other
 * prompt came up.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import type { PromptKind, PromptRespondMessage, PromptResponse } from '#core-model/connect/prompts'
import { containerForTest } from '../main/container.ts'
import { startEcho } from '../servers/echo.ts'
import { temporaryFolder } from '../system/folder.ts'
import { watchLog } from '../system/log.ts'
import { cores, descendants, isAlive } from '../system/processes.ts'
import { accepts } from '../servers/servers.ts'
import { eventually, hostRecords, openRequest } from '../core/sessions.ts'
import { homeOf, runOn, startSshServer, TEST_PASSWORD } from '../servers/sshd.ts'
import { asRoot as test } from '../system/as-root.ts'

/**
 * The script overwrites the file named by its first argument after a second, so the change comes
 * while the program is running.
 */
const EDITOR = '#!/bin/sh\nsleep 1; printf edited > "$1"\n'

test('from a saved host behind a jump host to a quit that leaves nothing behind', async () => {
  // One after the other, because each creates an account.
  const startHost = async () => {
    const server = await startSshServer({ shell: '/bin/bash' })
    onTestFinished(server.stop)
    return server
  }
  const servers = [await startHost(), await startHost(), await startHost()] as const
  const [gate, web, db] = servers
  const [echo, main] = await Promise.all([startEcho(), containerForTest()])
  onTestFinished(() => void echo.stop())
  const { invoke, send, heard, until } = main
  const here = temporaryFolder()

  const vault = await main.container.app.vaults.personal()
  // Saves the key before the host that may refer to it. The host comes back as it was passed in,
  // without the label.
  const save = async (label: string, { key, host }: ReturnType<typeof hostRecords>): Promise<Host> => {
    for (const entity of [key, { ...host, label }]) await main.container.app.entities.save(entity)
    return host
  }
  const hostChain = [(await save('gate', hostRecords(gate, vault))).id]
  // Without a key, web has to ask for its password. The other two keep the key from `hostRecords`
  // and log in without an `auth` prompt.
  const host = await save('web', hostRecords(web, vault, { hostChain, keyId: null }))
  const hostIds = [...hostChain, host.id, (await save('db', hostRecords(db, vault, { hostChain }))).id]

  const asked: string[] = []
  // Takes the first prompt that has no answer yet. Its id is noted before the response goes out,
  // so the next call waits for a different prompt.
  const answer = async <Kind extends PromptKind>(kind: Kind, response: PromptResponse<Kind>) => {
    const { promptId } = await until('prompt.request', (prompt) => !asked.includes(prompt.promptId))
    asked.push(promptId)
    await send('prompt.respond', { promptId, kind, response } as PromptRespondMessage)
  }
  // Types a command once the latest state of the session is `ready`; `\r` is the Enter key. The
  // result is searched in all output heard so far, so it must be a text that the typed command
  // does not contain: `echo back $((6 * 8))` only yields `back 48` when a shell has run it.
  const run = async (sessionId: string, command: string, result: string) => {
    await eventually(() => heard('session.state').findLast((one) => one.sessionId === sessionId)?.state === 'ready')
    await send('session.write', { sessionIds: [sessionId], data: `${command}\r` })
    // The chunks are joined first, because a result may be split between two of them.
    await eventually(() => Buffer.concat(heard('session.data').map(({ data }) => data)).includes(result))
  }

  // Each host key is accepted once, and the password typed once.
  const { sessionId } = await invoke('session.open', openRequest({ hostId: host.id }))
  // The first key is that of the jump host, the second that of web, which is reached through it.
  await answer('hostkey-new', { accept: true })
  await answer('hostkey-new', { accept: true })
  await answer('auth', { answers: [TEST_PASSWORD] })
  await run(sessionId, 'echo "$USER" $((6 * 7))', `${web.username} 42`)
  await eventually(async () => ((await main.container.app.entities.get(host.id)) as Host).osArch)

  // Files and a forward need no second login.
  expect(await invoke('sftp.open', { sessionId })).toMatchObject({ home: homeOf(web) })
  const rule = await main.container.app.entities.save(await echo.ruleVia(host, 'local'))
  await invoke('fwd.start', { ruleId: rule.id })
  const forwarded = async () => String(await echo.through(rule, Buffer.from('hello')))
  // The elements are evaluated in order, so the logins are counted after the forward has carried
  // data. One login each means that files and forward share the session's connection.
  expect([await forwarded(), gate.accepted(), web.accepted()]).toEqual(['hello', 1, 1])

  // The connection drops at the jump host. The session reconnects with its id, and so does the forward.
  gate.dropConnections()
  await until('session.state', ({ state }) => state === 'reconnecting')
  await until('fwd.state', ({ state }) => state === 'reconnecting')
  // Keys right after a drop are meant for the old shell.
  await eventually(() => heard('session.cutLine').at(-1)?.isCut !== true)
  await run(sessionId, 'echo back $((6 * 8))', 'back 48')
  // The forward was active before the drop too; `lastError` tells the new state from that one.
  await until('fwd.state', ({ state, lastError }) => state === 'active' && lastError !== undefined)
  expect(await forwarded()).toBe('hello')

  // A file is sent to all three hosts, and one of the copies is edited in a local program.
  const [localPath, zipPath, app] = [join(here, 'motd'), join(here, 'all.zip'), join(here, 'editor')]
  writeFileSync(localPath, 'pushed')
  await invoke('push.start', { hostIds, localPath, remoteDir: '~', conflict: 'replace' })
  // Only db is new here. The keys of the other two were accepted at the first login.
  await answer('hostkey-new', { accept: true })
  await until('push.state', ({ running }) => !running)
  writeFileSync(app, EDITOR, { mode: 0o755 })
  const path = join(homeOf(web), 'motd')
  const { sftpId } = await invoke('sftp.open', { sessionId })
  const { tempPath } = await invoke('sftp.editInPlace', { sftpId, path, openWith: { app, remember: false } })
  await answer('xfer-conflict', { action: 'replace', applyToAll: false })
  // The test servers run on this machine, so the remote file can be read directly.
  await eventually(() => readFileSync(path, 'utf8') === 'edited')

  // The files are fetched into one archive.
  main.desktop.picks.push(zipPath)
  await invoke('dialog.saveFile', {})
  await invoke('pull.start', { hostIds, remotePath: 'motd', capBytes: 100, zipPath })
  await until('pull.state', ({ running }) => !running)
  const unzip = (label: string) => execFileSync('unzip', ['-p', zipPath, `${label}/motd`], { encoding: 'utf8' })
  expect(['gate', 'web', 'db'].map(unzip)).toEqual(['pushed', 'edited', 'pushed'])

  // A tmux session is chosen from the list.
  const place = { sessionId }
  const tmuxSessions = async () => (await invoke('tmux.list', { place })).sessions
  await invoke('tmux.change', { place, change: { op: 'new-session', name: 'work' } })
  // A tmux server outlives the connection that started it.
  onTestFinished(() => void runOn(web, 'tmux kill-server'))
  const tmuxSession = (await tmuxSessions())[0]!.name
  await invoke('session.open', { ...openRequest({ hostId: host.id }), tmuxSession })
  await eventually(async () => (await tmuxSessions())[0]!.attached)
  // Five prompts in all: three host keys, one password and one conflict. The reconnect and the
  // tmux session asked for nothing.
  expect(heard('prompt.request').map(({ promptId }) => promptId)).toEqual(asked)

  // Collected before the quit, since the children of a process that has ended can no longer be
  // found through it. An empty list would let the later check pass without proving anything.
  const started = cores().flatMap((core) => [core, ...descendants(core.pid)])
  expect(started).not.toEqual([])
  const logged = watchLog()
  await main.close()
  expect(logged.filter(({ level }) => level !== 'info')).toEqual([])
  await eventually(() => !started.some(({ pid }) => isAlive(pid)))
  expect([await accepts(rule.bindPort), existsSync(tempPath)]).toEqual([false, false])
  await eventually(() => servers.every((server) => server.children().length === 0))
})
