/*
 * Checks what the app finds out about hosts by running commands on a real SSH server on this
 * machine, and what it does to them: waking, tmux changes and snippets. Most tests begin with
 * start(), which gives a saved host and helpers that read the account's home directory. Files in
 * that directory are the evidence of which commands ran, and how often. Holding the commands back
 * makes edits, closes and probes overlap in a known order. Several tests end by checking that no
 * connection is left.
 */
import { execFileSync, spawn } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { totalmem } from 'node:os'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import type { TmuxChange } from '#contract/ipc/views/tmux'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Host } from '#core-model/hosts/hosts'
import { normalizeArch } from '#core-model/hosts/os-catalogue'
import type { SessionOpenRequest } from '#core-model/connect/session-request'
import { containerForTest } from '../../../test/main/container.ts'
import { watchLog } from '../../../test/system/log.ts'
import { snippetIn } from '../../../test/profile/records.ts'
import { freePort } from '../../../test/servers/servers.ts'
import { eventually, hostRecords, openRequest } from '../../../test/core/sessions.ts'
import { homeOf, makeKey, type SshServerOptions, startSshServer } from '../../../test/servers/sshd.ts'
import { asRoot } from '../../../test/system/as-root.ts'

const RELEASE = readFileSync('/etc/os-release', 'utf8')
/**
 * The server shares this machine's system, so a probe has to report these values. The patterns
 * accept a value with or without quotes: VERSION_ID="24.04" gives 24.04. The line start keeps the
 * first pattern from matching inside VERSION_ID.
 */
const THIS_SYSTEM = {
  osId: /^ID="?(\w+)/m.exec(RELEASE)?.[1],
  osVersion: /^VERSION_ID="?([\d.]+)/m.exec(RELEASE)?.[1],
  osArch: normalizeArch(execFileSync('uname', ['-m'], { encoding: 'utf8' })),
}

/** Opens a window and saves a host whose key is trusted. Nothing is connected yet. */
async function start(options: SshServerOptions = {}, config: ConfigOverrides = {}) {
  const server = await startSshServer({ shell: '/bin/bash', ...options })
  onTestFinished(() => server.stop())
  const main = await containerForTest()
  const { entities, vaults } = main.container.app
  const { key, host } = hostRecords(server, await vaults.personal(), config)
  await entities.save(key)
  await entities.save(host)
  const hostId = host.id
  // Not awaited here, because the request waits for the host key prompt that is answered below;
  // awaiting it at this point would never end.
  const trusted = main.invoke('hosts.status', { hostId, connect: true })
  const { promptId } = await main.until('prompt.request')
  await main.send('prompt.respond', { promptId, kind: 'hostkey-new', response: { accept: true } })
  const card = await trusted

  const sessions = await main.container.sessions()
  const open = async (more?: Partial<SessionOpenRequest>) => {
    const { sessionId } = await main.invoke('session.open', { ...openRequest({ hostId }), ...more })
    await sessions.whenConnected(sessionId)
    return sessionId
  }
  const inHome = (name: string) => join(homeOf(server), name)
  return {
    main,
    server,
    host,
    hostId,
    card,
    sessions,
    open,
    inHome,
    stored: async () => (await entities.get(hostId)) as Host,
    // Merges into the record as stored now, so fields that a probe has saved in the meantime are
    // kept.
    edit: async (fields: Partial<Host>) => entities.save({ ...((await entities.get(hostId)) as Host), ...fields }),
    // A missing file reads as an empty string, which is falsy, so eventually() can wait for the
    // file to get content.
    read: (name: string) => (existsSync(inHome(name)) ? readFileSync(inHome(name), 'utf8') : ''),
    // Counts both ends, the app's connections and the server's child processes, and waits until
    // the sum is 0.
    noLoginIsLeft: () => eventually(() => sessions.connections.list().length + server.children().length === 0),
    /**
     * Makes every command outside the terminal report its start and wait. Returns the function that lets them go on.
     */
    holdCommands: () => {
      // Each command adds one newline to begun, so the length of that file is the number of
      // commands started. Then it looks for the file go every 20 ms. That file stays, so later
      // commands are counted but no longer held.
      writeFileSync(inHome('.bashrc'), 'echo >> ~/begun; until [ -e ~/go ]; do sleep 0.02; done\n')
      return () => writeFileSync(inHome('go'), '')
    },
  }
}

describe('the operating system of a host', () => {
  test('is saved by a single probe, next to a simultaneous edit, and not saved again', async () => {
    const { open, stored, edit, read, sessions, holdCommands } = await start()
    // Starts from a system that is certainly not this one, so the save by the probe can be seen.
    // Its osName has to disappear with it.
    await edit({ osId: 'mylinux', osName: 'My Linux' })
    const letGo = holdCommands()
    const sessionId = await open()
    const login = sessions.osDetect.loginShell(sessions.session(sessionId).origin)
    await eventually(() => read('begun'))
    // The edit falls in the middle of the probe. If the probe saved a copy read before it began,
    // the old label would come back.
    await edit({ label: 'renamed' })
    letGo()
    await eventually(async () => (await stored()).osId !== 'mylinux')
    const saved = await stored()
    expect([saved, saved.osName]).toMatchObject([{ ...THIS_SYSTEM, label: 'renamed' }, undefined])
    // A single newline means that opening the session and asking for its login shell shared one
    // command.
    expect([await login, read('begun')]).toEqual(['posix', '\n'])

    // Waiting for the shell of a second session gives a repeated save the chance to happen before
    // the records are compared.
    await sessions.osDetect.loginShell(sessions.session(await open()).origin)
    await sessions.close(sessionId)
    expect(await stored()).toEqual(saved)
  })

  test('causes no error when the profile closes during its probe', async () => {
    const { main, open, read, sessions, holdCommands } = await start()
    // The commands are let go only when the test is over, so the probe is still waiting while the
    // container closes.
    onTestFinished(holdCommands())
    const login = sessions.osDetect.loginShell(sessions.session(await open()).origin)
    await eventually(() => read('begun'))
    const logged = watchLog()
    await main.container.close()
    expect([await login, logged]).toEqual([null, []])
  })

  test('a banner is used only for a host without a known system, and sudo is not tried on a guess', async () => {
    // The server names Ubuntu in its version banner, and each command is replaced by one that
    // fails, so the banner is the only hint.
    const config = ['VersionAddendum Ubuntu', 'ForceCommand false']
    const { hostId, stored, edit, sessions, card } = await start({ config })
    const detect = () =>
      sessions.withHostConnection(hostId, (id) => sessions.osDetect.detectAndStore(sessions.connections.get(id)!))
    expect([card, await detect(), (await stored()).osId]).toEqual([
      { state: 'unsupported', kernel: null },
      'ubuntu',
      'ubuntu',
    ])
    // With a system already known, the same banner gives null and leaves the record as it is.
    await edit({ osId: 'alpine' })
    expect([await detect(), (await stored()).osId]).toEqual([null, 'alpine'])
    const asRoot = sessions.sftps.openFor({ hostId }, { asRoot: true })
    await expect(asRoot).rejects.toMatchObject({ code: 'VALIDATION', details: { sudo: 'not-posix' } })
    // The refused request for root has to give back its connection as well.
    expect(sessions.connections.list()).toEqual([])
  })
})

asRoot('status and metrics of an account with fish, and no login for a glance', async () => {
  const { main, hostId, card, open, edit, host, noLoginIsLeft, sessions } = await start({ shell: '/usr/bin/fish' })
  const status = { memory: { totalBytes: totalmem() }, cpus: expect.any(Number), uptimeSec: expect.any(Number) }
  expect(card).toMatchObject({ state: 'ok', status })
  await noLoginIsLeft()
  // Without connect: true a status request does not log in, even though the host is known and
  // trusted.
  expect(await main.invoke('hosts.status', { hostId })).toEqual({ state: 'not-connected' })

  const sessionId = await open()
  const sample = () => main.invoke('metrics.sample', { sessionId })
  expect([await sample(), await sessions.osDetect.loginShell(sessions.session(sessionId).origin)]).toEqual([
    { state: 'off' },
    'fish',
  ])
  // The setting is read while the session is open: the next sample has figures without a new
  // connection.
  await edit({ config: { ...host.config, metricsStrip: true } })
  const figures = { state: 'ok', mem: { total: totalmem() }, disk: { used: expect.any(Number) } }
  // Processor load is the difference between two samples, so the first one has none and later ones
  // have a number.
  expect(await sample()).toMatchObject({ ...figures, cpuPercent: null })
  await expect.poll(sample).toMatchObject({ ...figures, cpuPercent: expect.any(Number) })
  // Ends the shell from inside, after which the session has nothing left to sample.
  sessions.write([sessionId], 'exit\r')
  await expect.poll(sample).toEqual({ state: 'unavailable' })
})

test('probes keep the connection of a closing terminal open, and each releases it once', async () => {
  const { main, hostId, open, read, sessions, holdCommands, noLoginIsLeft } = await start({}, { metricsStrip: true })
  const letGo = holdCommands()
  const sessionId = await open()
  const connection = sessions.session(sessionId).connection!
  const answers = Promise.all([
    sessions.osDetect.loginShell(sessions.session(sessionId).origin),
    main.invoke('hosts.status', { hostId }),
    main.invoke('metrics.sample', { sessionId }),
    main.invoke('tmux.list', { place: { sessionId } }),
  ])
  // Four newlines show that all four probes are running and held, so the close below meets each of
  // them halfway.
  await eventually(() => read('begun').length === 4)
  await main.invoke('session.close', { sessionId })
  // The terminal's own reference is gone, and one for each of the four probes remains.
  expect(connection).toMatchObject({ refs: 4, closed: false })
  // A fifth reference makes a double release visible: 5 minus 4 leaves 1 and an open connection,
  // while one release too many would leave 0 and close it.
  sessions.connections.retain(connection.connId)
  letGo()
  expect(await answers).toMatchObject(['posix', { state: 'ok' }, { state: 'ok' }, { installed: true, sessions: [] }])
  expect(connection).toMatchObject({ refs: 1, closed: false })
  await sessions.connections.release(connection.connId)
  await noLoginIsLeft()
})

test('reachability is checked only if it is turned on, and only for hosts without a jump host', async () => {
  const { main, hostId, host, edit, server } = await start()
  const ask = async (config: ConfigOverrides) => {
    // Built from the config that start() returned, so the changes of one call don't carry over:
    // the knock check does not keep the free port of the check before it.
    await edit({ config: { ...host.config, ...config } })
    return main.invoke('hosts.reachability', { hostId })
  }
  await expect(ask({})).rejects.toThrow('Reachability checks are off')
  await main.invoke('settings.set', { patch: { 'hosts.reachability': true } })
  // The elements are evaluated in order, so the count is read after the check. It is still the 1
  // from the connection in start(), so the check adds none.
  expect([await ask({}), server.accepted()]).toMatchObject([{ state: 'up' }, 1])
  // Nothing listens on a free port, so the connection is refused.
  expect(await ask({ sshPort: await freePort() })).toEqual({ state: 'down', outcome: 'refused' })
  // A port that waits for a knock can look closed on a running host, so the answer is unknown with
  // a reason, not down.
  expect(await ask({ knockSequence: '7000' })).toEqual({ state: 'unknown', why: 'knock' })
})

test('a host is woken by a magic packet, and only if it has an address for it', async () => {
  const { main, hostId, host, edit } = await start()
  await expect(main.invoke('hosts.wake', { hostId })).rejects.toMatchObject({ code: 'WAKE_NOT_SET' })
  // A local UDP socket stands for the sleeping machine. Port 0 lets the system choose one, which
  // can be read once the socket is listening.
  const card = createSocket('udp4').bind(0, '127.0.0.1')
  onTestFinished(() => void card.close())
  await once(card, 'listening')
  const wake = { wakeMac: '00:11:22:aa:bb:cc', wakeAddress: '127.0.0.1', wakePort: card.address().port }
  await edit({ config: { ...host.config, ...wake } })
  // The wait for the message begins before the request, since a datagram that arrives without a
  // listener is lost.
  const [[packet]] = await Promise.all([once(card, 'message'), main.invoke('hosts.wake', { hostId })])
  // A magic packet is six ff bytes and then the hardware address 16 times, 6 + 16 * 6 = 102 bytes.
  expect(packet.toString('hex')).toBe('ff'.repeat(6) + '001122aabbcc'.repeat(16))
})

asRoot(
  'tmux, without a UTF-8 locale: sessions are made, named, attached to, searched and ended, and none takes the place of another',
  async () => {
    // The startup command would leave a file behind. Its absence at the end shows that a terminal
    // attached to tmux does not run it.
    const { main, hostId, open, inHome, server, sessions } = await start({}, { startupCommand: 'touch started' })
    // Runs tmux directly as the account, past the app. The socket directory is set to the home
    // directory so that both reach the same tmux server.
    const tmux = (...args: string[]) =>
      execFileSync('runuser', ['-u', server.username, '--', 'tmux', ...args], {
        env: { PATH: process.env['PATH'], TMUX_TMPDIR: inHome('') },
      })
    const place = { hostId }
    const change = (to: TmuxChange) => main.invoke('tmux.change', { place, change: to })
    const list = async () => (await main.invoke('tmux.list', { place })).sessions
    await change({ op: 'new-session', name: 'work' })
    onTestFinished(() => void tmux('kill-server'))

    const sessionId = await open({ tmuxSession: 'work' })
    await eventually(async () => (await list())[0]?.attached)
    // The escapes are left for the remote printf: \303\251 is é in UTF-8 and \043 is a number
    // sign. The typed command therefore doesn't contain the text searched for; only its output
    // does.
    sessions.write([sessionId], String.raw`clear; printf 'An \303\251rror\n\043absent\n'` + '\r')
    // The query differs in case, also in the É, and has spaces at both ends, and still has to
    // match.
    const search = () => main.invoke('tmux.search', { place: { sessionId }, query: ' AN ÉRROR ' })
    await expect.poll(search).toEqual([{ paneId: '%0', line: 'An érror' }])

    // The id together with the creation time identifies a session, because an id alone is used
    // again by a new tmux server.
    const origin = async (name: string) => {
      const { id, created } = (await list()).find((other) => other.name === name)!
      return { id, created }
    }
    const session = await origin('work')
    await change({ op: 'split-pane', id: '%0', session, direction: 'vertical' })
    // Each name would do something if it were not quoted: end a shell string, run a command
    // substitution, expand as a tmux format, or separate two tmux commands. All have to come back
    // letter for letter, and no file named owned may appear.
    for (const name of [`-t x' ; touch owned #`, '$(touch owned) `touch owned`!', '#(touch owned) #{pid} é;', ';']) {
      await change({ op: 'rename-session', id: '$0', session, name })
      await change({ op: 'rename-window', id: '@0', session, name })
      await change({ op: 'rename-pane', id: '%0', session, name })
      expect(await list()).toMatchObject([{ name, windowList: [{ name, panes: [{ title: name }, { id: '%1' }] }] }])
    }
    await change({ op: 'kill-pane', id: '%1', session })
    // A session made with -t joins the group of $0 and shares its windows, so both list the same
    // pane %0 and the same preview.
    tmux('new-session', '-d', '-t', '$0', '-s', 'twin')
    const shown = { preview: expect.arrayContaining(['An érror', '#absent']), windowList: [{ panes: [{ id: '%0' }] }] }
    expect(await list()).toMatchObject([shown, shown])

    // $0 is a valid id, but of a session. The kind is checked by its form, which also stops the
    // quoted text in the next call.
    await expect(change({ op: 'kill-window', id: '$0', session })).rejects.toThrow('Not a tmux window id: "$0"')
    await expect(change({ op: 'kill-pane', id: "%0'; touch owned; '", session })).rejects.toThrow('Not a tmux pane id')
    // %1 has the right form, but this pane was ended above, so here tmux itself fails.
    await expect(change({ op: 'kill-pane', id: '%1', session })).rejects.toThrow('tmux did not do it')
    await change({ op: 'kill-session', id: '$1', session: await origin('twin') })
    expect([(await list()).length, existsSync(inHome('owned')), existsSync(inHome('started'))]).toEqual([
      1,
      false,
      false,
    ])

    // The new server counts from $0 and %0 again, so the old ids now point into migration. The old
    // creation time has to keep both calls from ending it.
    tmux('kill-server')
    await change({ op: 'new-session', name: 'migration' })
    await expect(change({ op: 'kill-session', id: '$0', session })).rejects.toThrow('tmux did not do it')
    await expect(change({ op: 'kill-pane', id: '%0', session })).rejects.toThrow('tmux did not do it')
    expect(await list()).toMatchObject([{ id: '$0', name: 'migration' }])
  },
)

asRoot('a snippet runs as it was shown, quoted for the shell, in place of what its host starts with', async () => {
  // If this command ran, the shell would be in the directory first, and the files ran and size
  // would not be found in the home directory.
  const config = { shellIntegration: true, startupCommand: 'mkdir first; cd first' }
  const { main, hostId, host, edit, read } = await start({}, config)
  const snippet = snippetIn({ id: host.vaultId }, { script: 'stty size > size; echo {{$NAME}} {{word}} >> ran' })
  await main.container.app.entities.save(snippet)
  // Without quotes, the semicolon in the label would end the echo command and start another one.
  await edit({ label: 'a; b' })
  const filled = { snippetId: snippet.id, values: { word: 'c' } }
  // The label fills {{$NAME}}, so without a host that variable has no value.
  await expect(main.invoke('snippets.render', filled)).rejects.toMatchObject({ code: 'SNIPPET_VAR_MISSING' })
  await expect(main.invoke('snippets.render', { ...filled, hostId })).rejects.toMatchObject({ code: 'VALIDATION' })

  const shown = { ...filled, script: snippet.script }
  // The stored snippet changes after it was shown. The run has to use the text from the request,
  // so "changed" must not appear in ran.
  await main.container.app.entities.save({ ...snippet, script: 'echo changed >> ran' })
  // The first id belongs to a snippet and not to a host. It gets an error in its own result, and
  // the run on the second goes on.
  const { results } = await main.invoke('snippets.runOnHosts', { ...shown, hostIds: [snippet.id, hostId] })
  expect(results).toMatchObject([{ sessionId: null, error: { code: 'NOT_FOUND' } }, { sessionId: expect.any(String) }])
  const sessionId = results[1]!.sessionId!
  // The shell waits for the terminal, whose size it gets.
  await main.invoke('session.resize', { sessionId, cols: 77, rows: 33 })
  await main.invoke('session.shown', { sessionId })
  // stty prints rows before columns, so 77 columns and 33 rows give "33 77". It also shows that
  // the script ran after the resize.
  expect([await eventually(() => read('ran')), read('size')]).toEqual(['a; b c\n', '33 77\n'])
  expect(await main.until('snippets.ran', () => true)).toMatchObject({ sessionId, problem: null })
  // Quotes are added where the shell needs them: the label gets them, the plain word c does not.
  expect(await main.invoke('snippets.render', { ...shown, hostId })).toEqual({
    script: `stty size > size; echo 'a; b' c >> ran`,
  })
  await main.container.app.entities.save({ ...snippet, kind: 'note' })
  await expect(main.invoke('snippets.runOnHosts', { ...filled, hostIds: [hostId] })).rejects.toThrow('not run on hosts')
})

test('running agents are found, and list their keys', async () => {
  const main = await containerForTest()
  const path = join(main.dir, '.1password/agent.sock')
  mkdirSync(join(main.dir, '.1password'))
  // An ordinary file at a place where an agent's socket is expected has to be told apart from a
  // missing one.
  writeFileSync(join(main.dir, '.bitwarden-ssh-agent.sock'), '')
  // With -D the agent stays in the foreground, so the process started here is the agent itself and
  // the kill reaches it.
  const agent = spawn('ssh-agent', ['-D', '-a', path], { stdio: 'ignore' })
  onTestFinished(() => void agent.kill())
  const states = async () => (await main.invoke('sshAgent.detect')).slice(1).map(({ state }) => state)
  await expect.poll(states).toEqual(['found', 'notSocket', 'unset'])

  execFileSync('ssh-add', ['-q', makeKey(join(main.dir, 'key'))], { env: { ...process.env, SSH_AUTH_SOCK: path } })
  expect(await main.invoke('sshAgent.test', { source: '1password' })).toMatchObject({
    path,
    keys: [{ comment: 'test' }],
  })
  // SIGKILL gives the agent no chance to remove its socket, so the path still exists but nobody
  // answers: unreachable, not unset.
  agent.kill('SIGKILL')
  await expect.poll(states).toEqual(['unreachable', 'notSocket', 'unset'])
})
