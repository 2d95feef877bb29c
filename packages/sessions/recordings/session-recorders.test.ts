/*
 * Drives real shell sessions over a test SSH server and checks what their logs and recordings hold
 * afterwards. A test opens a terminal, types, waits for output that proves the step is done, and
 * then closes the session. Writing goes on in the background, so stored results are read only
 * after waiting for it, with `close`, `settled` or `eventually`. Two tests leave out the server's
 * terminals: one kills a child process and recovers its database file, the other writes log
 * records directly.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { newId } from '#core-model/ids'
import { logToText } from '#core-model/terminal/log-text'
import { LOG_MAX_BYTES, logUploadedMetaKey } from '#core-model/terminal/session-log'
import type { VelmarchApp } from '#services/app'
import { openNodeSqlite } from '#store/driver'
import { followSessions } from '../../../test/core/recorders.ts'
import { eventually, openRequest, startSessions } from '../../../test/core/sessions.ts'
import { openApp } from '../../../test/profile/profile.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { killWhileWriting } from '../../../test/system/kill.ts'
import { listLogs, readLogEvents } from '../logs/logs.ts'
import { RecordingService } from './recordings.ts'
import { SessionLogs } from '../logs/session-logs.ts'

/**
 * Logging is on for the vault, so sessions are logged by default, while a recording needs `config`
 * or a call of `recorders.start`. The vault is changed before a terminal can open, because a
 * session's plan is made at its login.
 */
async function start(config: ConfigOverrides = {}) {
  // Created here and returned, so that a test can limit the size of the very database that the app
  // writes to.
  const driver = openNodeSqlite(':memory:')
  const all = await startSessions({ readyIdleMs: 60_000 }, { driver })
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const { app, personal, store } = all
  await store.upsertVault({ ...personal, loggingEnabled: true })
  const host = await all.addHost(server, config)
  const followed = followSessions(all)
  onTestFinished(() => followed.recorders.dispose())
  const open = () => all.openTerminal({ hostId: host.id })
  /** Closes the session and waits until everything is written. */
  const close = async ({ id }: { id: string }) => {
    // The order matters: `settled` waits only for the work that is queued when it is called, and
    // closing is what queues the last writes.
    await all.sessions.close(id)
    await followed.recorders.settled()
  }
  return { ...all, ...followed, driver, server, host, open, close, logs: () => readLogs(app) }
}

/**
 * Adds the decoded text to each log. It decodes as UTF-8 whatever charset the log names, which
 * fits the sessions here.
 */
async function readLogs(app: VelmarchApp) {
  const logs = await listLogs(app)
  return Promise.all(logs.map(async (log) => ({ ...log, text: logToText(await readLogEvents(app, log), 'UTF-8') })))
}

/** The output of a recording, joined because an event may end in the middle of a word. */
function castOutput(cast: string) {
  // The first line is the header, not an event. Without `trimEnd`, the final line break would
  // leave an empty string, on which `JSON.parse` throws. The events `[1,"o","ab"]`, `[2,"i","x"]`
  // and `[3,"o","c"]` give "abc".
  const events = cast
    .trimEnd()
    .split('\n')
    .slice(1)
    .map((line): [number, string, string] => JSON.parse(line))
  return events.map(([, kind, data]) => (kind === 'o' ? data : '')).join('')
}

test('a password typed at a hidden prompt is in no log or recording, but everything else is', async () => {
  const { open, close, recordings, logs } = await start({ recordSessions: true, recordInput: true })
  const terminal = await open()
  // The shell joins 'Pass''word: ' into "Password: ", so the echo of this command cannot be
  // mistaken for the prompt. Likewise, "got 4" can only come from the output, as the command
  // itself says `${#word}`.
  await terminal.type(`read -sp 'Pass''word: ' word; echo "got \${#word}"\r`)
  await terminal.until(/Password: $/)
  // Typed key by key, as a person would. The recorder drops input while the session awaits a
  // secret, and that must include the Enter at the end.
  for (const key of 'QZXJ\r') await terminal.type(key)
  await terminal.until('got 4')
  await terminal.type('echo héllo\r')
  // The first match is the echo of the typed line, the second the output of the command.
  await terminal.until(/héllo\r\n[^]*héllo/)
  await close(terminal)

  const [recording] = await recordings.list()
  const cast = await text(recordings.cast(recording!.id))
  const [log] = await logs()
  // The length counts bytes, not characters: the "é" takes two in UTF-8.
  expect(recording).toMatchObject({ live: false, reason: 'host', input: true, byteLength: Buffer.byteLength(cast) })
  expect(cast).toContain('"i","echo héllo')
  expect(log!.text).toContain('got 4\n')
  // One class for all four letters, so that even a single leaked key fails the test. None of these
  // capitals may therefore occur in the other commands or in the prompt.
  expect(cast + log!.text).not.toMatch(/[QZXJ]/)

  const file = join(temporaryFolder(), 'session.cast')
  writeFileSync(file, cast)
  // asciinema needs a terminal.
  const played = execFileSync('script', ['-qec', `asciinema play --speed 1000 ${file}`, '/dev/null']).toString()
  // Carriage returns are ignored on both sides, since the pseudo-terminal of `script` may add its
  // own.
  expect(played.replaceAll('\r', '')).toContain(terminal.text.replaceAll('\r', ''))
})

test('the newest log of a host replaces the previous one, unless it was deleted, and a failed login leaves none', async () => {
  const { open, close, logs, entities, prompts, server, save, host, sessions } = await start()
  // The word must follow a line break. In the echo of the command it follows "echo ", so only the
  // real output matches.
  const visit = async (word: string) => {
    const terminal = await open()
    await terminal.type(`echo ${word}\r`)
    await terminal.until(new RegExp(`[\r\n]${word}`))
    return terminal
  }
  await close(await visit('first'))
  const kept = await logs()
  // The bookmark protects this log. Without it, the second visit would replace the first and only
  // "second" would be left.
  await entities.save({ ...kept[0]!, bookmarked: true })
  await close(await visit('second'))

  // This login fails.
  prompts.answers.auth = () => ({ answers: ['wrong'] })
  await save({ ...host, config: { ...host.config, keyId: null } })
  // `start` returns the id before the login is over, so the failed session can still be closed and
  // its log looked for.
  const failing = sessions.start(openRequest({ hostId: host.id }))
  await expect(sessions.whenConnected(failing)).rejects.toThrow()
  await close({ id: failing })
  // Falls back to the whole text, so an unexpected log, such as one of the failed login, breaks
  // the comparison and shows its content.
  const texts = async () => (await logs()).map(({ text }) => /first|second|third/.exec(text)?.[0] ?? text)
  expect(await texts()).toEqual(['second', 'first'])

  await save(host)
  const third = await visit('third')
  // A lost connection saves the log although the session is still open. This is enough to replace
  // "second", while the bookmarked "first" stays.
  server.dropConnections()
  await eventually(async () => (await texts())[0] === 'third')
  expect(await texts()).toEqual(['third', 'first'])
  // Deleting the log of an open session begins another one. Nothing is typed after that, and a log
  // without output must not show up when the session closes.
  await entities.delete((await logs()).map(({ id }) => id))
  await close(third)
  expect(await texts()).toEqual([])
})

test('a newer log leaves alone what has a comment, what is being read, and what a session on any device still writes', async () => {
  const { open, close, logs, entities, read } = await start()
  const visit = async () => {
    const terminal = await open()
    await terminal.type('uptime\r')
    await terminal.until('load')
    await close(terminal)
  }
  await visit()
  const [sample] = await logs()
  const { text: _text, ...log } = sample!
  // Four copies of a real log, each under its own id: one with a comment, one still live, and two
  // without a mark. The third is then registered as being read, so only the fourth may be removed
  // when the next visit ends.
  const others = [{ comment: 'Evidence' }, { live: true }, {}, {}].map((change) => ({ ...log, id: newId(), ...change }))
  for (const other of others) await entities.save(other)
  read.add(others[2]!.id)
  await visit()
  const kept = (await logs()).map(({ id }) => id)
  expect(others.map(({ id }) => kept.includes(id))).toEqual([true, true, true, false])
})

test('after a connection lost inside less, log and recording go on with the next shell; a deleted log with another one', async () => {
  const { open, close, server, sessions, logs, entities, recorders, recordings } = await start()
  const terminal = await open()
  await recorders.start(terminal.id, false)
  // Waits for 'reconnecting' before going on. Otherwise the state could still be the 'ready' of
  // the lost connection, and the last wait would end at once. That wait also needs a keyboard that
  // accepts typing, or the next command might not reach the new shell.
  const reconnect = async () => {
    server.dropConnections()
    await eventually(() => sessions.find(terminal.id)?.info()?.state === 'reconnecting')
    await recorders.settled()
    sessions.onNetworkChange()
    await eventually(
      () =>
        sessions.find(terminal.id)?.info()?.state === 'ready' &&
        !sessions.session(terminal.id).keyboard.typingProblem(),
    )
  }
  // `less` switches to the alternate screen and is cut off before it can switch back. The
  // recording must leave that screen by itself, which the last line of the test checks.
  await terminal.type('less /etc/passwd\r')
  await terminal.until(/\x1b\[\?1049h[^]*root/)
  await reconnect()
  const long = `echo ${'a long command '.repeat(8)}`
  // The two backspaces turn "wiht" into "wi", and "th" completes "with". At 137 characters the
  // command also wraps on a screen of 80 columns, yet the log must hold it corrected and on one
  // line.
  await terminal.type(`${long}wiht\b\bth its end\r`)
  await terminal.until(/[\r\n]a long[^]*its end\r\n/)
  await reconnect()
  const [log] = await logs()
  expect(log!.live).toBe(true)
  expect(log!.text).toMatch(/output omitted\]\n— reconnected at [^\n]+ —\n/)
  expect(log!.text).toContain(`${long}with its end\n`)

  await entities.delete([log!.id])
  await terminal.type('echo after\r')
  await terminal.until(/[\r\n]after/)
  await close(terminal)
  const [next, ...rest] = await logs()
  // A finished log has no `live` field at all, hence `undefined` instead of false.
  expect([next!.live, rest]).toEqual([undefined, []])
  // The lookahead rejects a text with "long" anywhere in it: the new log must not repeat what was
  // deleted.
  expect(next!.text).toMatch(/^(?![^]*long)[^]*\nafter\n/)
  const [recording] = await recordings.list()
  expect(castOutput(await text(recordings.cast(recording!.id)))).toMatch(/\x1b\[\?1049h[^]*\x1b\[\?1049l/)
})

test('a vault that no longer keeps logs ends those in progress, which can still be read', async () => {
  const { open, close, logs, recorders, store, personal } = await start()
  const terminal = await open()
  await terminal.type('echo before\r')
  await terminal.until(/[\r\n]before/)
  await store.upsertVault({ ...personal, loggingEnabled: false })
  // Changing the vault alone does not reach a running session. `applyPolicy` plans again, then
  // stops the log and lets go of it, but keeps what was written.
  await recorders.applyPolicy()
  await terminal.type('echo after\r')
  await terminal.until(/[\r\n]after/)
  await close(terminal)
  const [log, ...others] = await logs()
  expect([log!.live, others]).toEqual([undefined, []])
  expect(log!.text).toMatch(/^(?![^]*after)[^]*\nbefore\n/)
})

test('while a host requires recordings, nobody can stop the one that the person has started', async () => {
  const { open, recorders, entities, host } = await start()
  const terminal = await open()
  const started = await recorders.start(terminal.id, false)
  await entities.save({ ...host, config: { ...host.config, recordSessions: true, recordInput: true } })
  await recorders.applyPolicy()
  // The same recording goes on under the same id. Only its reason and its input setting change,
  // and `stop` refuses as long as the reason is not 'session'.
  expect(recorders.recordingOf(terminal.id)).toEqual({ ...started, reason: 'host', input: true })
  expect(await recorders.stop(terminal.id)).toBe(false)
  await entities.save(host)
  await recorders.applyPolicy()
  // The reason falls back to 'session', but input stays on: a new plan can switch it on for a
  // running recording, not off.
  expect(recorders.recordingOf(terminal.id)).toEqual({ ...started, reason: 'session', input: true })
  expect(await recorders.stop(terminal.id)).toBe(true)
})

test('if a host starts to require recordings after its session has ended, recording begins when the session reconnects', async () => {
  const { open, close, recorders, recordings, entities, sessions, host } = await start()
  const terminal = await open()
  await terminal.type('exit\r')
  await eventually(() => sessions.find(terminal.id)?.info()?.state === 'closed')
  await entities.save({ ...host, config: { ...host.config, recordSessions: true } })
  await recorders.applyPolicy()
  await recorders.settled()
  // A recorder may already be waiting, but `recordingOf` reports null for an ended session, and no
  // empty recording may be stored.
  expect([recorders.recordingOf(terminal.id), await recordings.list()]).toEqual([null, []])
  await sessions.session(terminal.id).reconnect()
  await terminal.type('echo back\r')
  await terminal.until(/[\r\n]back/)
  expect(recorders.recordingOf(terminal.id)).toMatchObject({ reason: 'host' })
  await close(terminal)
  // The wait before the reconnect must not count as a part, so numbering starts at 1.
  expect(await recordings.list()).toMatchObject([{ part: 1, live: false }])
})

test('the recording of an ended session is complete, and continues in a new part after a reconnect', async () => {
  const { open, close, recorders, recordings, sessions } = await start()
  const terminal = await open()
  const started = await recorders.start(terminal.id, false)
  const states: unknown[] = []
  recorders.onRecording((_, state) => states.push(state))
  await terminal.type('exit\r')
  await eventually(() => sessions.find(terminal.id)?.info()?.state === 'closed')
  await recorders.settled()
  // Resized while no shell is running: the next part must begin with these 90 columns, not with
  // the size of the first.
  await sessions.session(terminal.id).resize(90, 30)
  expect([recorders.recordingOf(terminal.id), states.at(-1)]).toEqual([null, null])
  expect(await recordings.list()).toMatchObject([{ id: started!.recordingId, live: false, part: 1 }])

  // Possible because the first part is no longer live; `delete` skips recordings in progress. The
  // next part must still be number 2, so the number cannot come from counting stored parts.
  await recordings.delete([started!.recordingId])
  await sessions.session(terminal.id).reconnect()
  await terminal.type('echo back\r')
  await terminal.until(/[\r\n]back/)
  expect(recorders.recordingOf(terminal.id)).toEqual({ ...started, recordingId: expect.any(String) })
  await close(terminal)
  const [second, ...others] = await recordings.list()
  expect([second, others]).toMatchObject([{ live: false, part: 2, cols: 90 }, []])
  expect(castOutput(await text(recordings.cast(second!.id)))).toMatch(/^(?![^]*exit)[^]*[\r\n]back/)
})

test.each(['the person', 'the next login'])(
  'a full disk ends only the recording, until %s starts it again',
  async (who) => {
    const { open, close, driver, sessions, recorders, recordings, failures } = await start({ recordSessions: true })
    const terminal = await open()
    const states: unknown[] = []
    recorders.onRecording((_, state) => states.push(state))
    await terminal.type('seq 20000\r')
    await terminal.until('\n20000\r')
    const size = await driver.get<{ pages: number }>('SELECT page_count AS pages FROM pragma_page_count')
    // Simulates a full disk: the database may grow by only 20 more pages, far less than the output
    // of the next command needs.
    await driver.exec(`PRAGMA max_page_count = ${size!.pages + 20}`)
    await terminal.type('seq 100000\r')
    await eventually(() => failures.length)
    // The terminal must print to the end, since a failed recording may not hold up its session.
    await terminal.until('\n100000\r')
    // As after each sync: the host still requires a recording.
    await recorders.applyPolicy()
    // The array must match in length too, so there is exactly one failure. A recorder started
    // again by `applyPolicy` would have failed a second time.
    expect([recorders.recordingOf(terminal.id), states.at(-1), failures]).toMatchObject([
      null,
      null,
      [{ code: 'SQLITE_FULL' }],
    ])
    await driver.exec('PRAGMA max_page_count = 1000000')
    const [recording] = await recordings.list()
    expect(recording!.live).toBe(false)
    expect(castOutput(await text(recordings.cast(recording!.id)))).toContain('20000\r')
    // Two ways to clear the failure: `forgiveFailure` followed by a new plan, or a new login,
    // which plans again by itself. Without either, `applyPolicy` leaves the session unrecorded.
    if (who === 'the person') {
      recorders.forgiveFailure(terminal.id)
      await recorders.applyPolicy()
    } else {
      await terminal.type('exit\r')
      await eventually(() => sessions.find(terminal.id)?.info()?.state === 'closed')
      await sessions.session(terminal.id).reconnect()
    }
    await eventually(() => recorders.recordingOf(terminal.id)?.reason === 'host')
    await close(terminal)
  },
)

test('a long log keeps its newest output after a marker, even after a reconnect', async () => {
  const { open, close, server, sessions, logs, store } = await start()
  const terminal = await open()
  // Prints about 8.6 MB, more than a log may keep, so its beginning has to be dropped.
  await terminal.type(`seq -f 'line %.0f ${'.'.repeat(60)}' 120000; echo end of lines\r`)
  // Searching the whole output each time would take longer than printing it.
  await eventually(() => /[\r\n]end of lines/.test(terminal.text.slice(-500)))
  server.dropConnections()
  await eventually(() => sessions.find(terminal.id)?.info()?.state === 'reconnecting')
  sessions.onNetworkChange()
  // Until then, what is typed might be meant for the old shell.
  await eventually(
    () =>
      sessions.find(terminal.id)?.info()?.state === 'ready' && !sessions.session(terminal.id).keyboard.typingProblem(),
  )
  const uploaded = logUploadedMetaKey((await eventually(async () => (await logs())[0])).id)
  // Pretends that the first two chunks were uploaded. Truncation renumbers the content, so this
  // note must be gone at the end.
  await store.meta.set(uploaded, [0, 1])
  await terminal.type('echo back\r')
  await terminal.until(/[\r\n]back/)
  await close(terminal)
  const [log] = await logs()
  expect(log).toMatchObject({ truncated: true })
  // The chunks have changed, so they must be uploaded again.
  expect(await store.meta.get(uploaded)).toBe(null)
  expect(log!.byteLength).toBeLessThanOrEqual(LOG_MAX_BYTES + 100)
  // The indexes must run from 0 without a gap, even though the oldest output was removed.
  expect(await store.logChunks.list(log!.id)).toEqual(Array.from({ length: log!.chunkCount }, (_, index) => index))
  const lines = log!.text.split('\n')
  expect(lines.slice(0, 2)).toEqual(['', '[... log truncated ...]'])
  const numbers = lines.flatMap((line) => /^line (\d+) /.exec(line)?.[1] ?? [])
  expect(numbers.length).toBeGreaterThan(50_000)
  // The kept numbers must be the last ones, without a gap. If 60,000 lines are left, the first is
  // 120,000 - 60,000 + 1 = 60,001 and the last 120,000.
  expect(numbers).toEqual(Array.from({ length: numbers.length }, (_, at) => String(120_000 - numbers.length + 1 + at)))
  expect(log!.text).toMatch(/— reconnected at \d{4}-\d\d-\d\d \d\d:\d\d:\d\d —[^]*\nback\n/)
})

/**
 * The program of the child process, which gets the database path as its argument. It polls the
 * chunks of unfinished logs and prints "written" once they hold the end of the output. The line
 * break before "the end" tells the output from the echoed command. Backslashes are doubled because
 * this template literal would otherwise resolve them.
 */
const SESSION = `
  import { followSessions } from '../../../test/core/recorders.ts'
  import { startCore } from '../../../test/core/core.ts'
  import { openApp } from '../../../test/profile/profile.ts'
  import { profileDeps } from '../../../app/main/container/session-deps.ts'
  import { SessionManager } from './../session/manager.ts'

  const app = await openApp(process.argv[1])
  const deps = { ...profileDeps(() => app), core: await startCore() }
  const sessions = new SessionManager(deps)
  const { recorders } = followSessions({ app, deps, sessions })
  const target = { local: { shell: '/bin/sh' } }
  const { sessionId } = await sessions.open({ target, protocol: 'local', cols: 80, rows: 24, paneId: 'pane' })
  await recorders.start(sessionId, false)
  await sessions.write([sessionId], 'seq 30000; echo the end\\r')
  const isWritten = async () => {
    const unfinished = await app.store.meta.get('device.sessionLogs.unfinished')
    for (const id of Object.keys(unfinished ?? {})) {
      const chunks = (await app.store.logChunks.list(id)).map((index) => app.store.logChunks.get(id, index))
      const lines = Buffer.concat(await Promise.all(chunks)).toString().split('\\n')
      // A text may begin in one line and end in the next.
      const output = Buffer.concat(lines.map((line) => Buffer.from(line.split('"')[3] ?? '', 'base64')))
      if (output.includes('\\nthe end')) return true
    }
  }
  while (!(await isWritten())) await new Promise((next) => setTimeout(next, 20))
  console.log('written')
`

test('after the process was killed, the log and the recording exist and are complete', async () => {
  const path = join(temporaryFolder(), 'velmarch.db')
  await killWhileWriting(SESSION, import.meta.dirname, [path], 100)
  const app = await openApp(path)
  onTestFinished(() => app.close())
  // No recorder runs in this process, so whatever is still marked as live was interrupted.
  const recordings = new RecordingService(app, () => false)
  // Must come before reading: it counts chunks that were stored before the kill but are not yet in
  // the record.
  await Promise.all([new SessionLogs(app).finishInterrupted(), recordings.finishInterrupted()])
  const [log] = await readLogs(app)
  expect(log!.text).toContain('\n30000\nthe end\n')
  expect(log!.endedAt).toBeGreaterThan(log!.startedAt)
  const [recording] = await recordings.list()
  const cast = await text(recordings.cast(recording!.id))
  // Asks for less than the log, which must reach 30000: the child waits for the log's chunks only,
  // so the last output may be missing from the recording.
  expect(castOutput(cast)).toContain('\r\n10000\r\n')
  expect(recording).toMatchObject({ live: false, reason: 'session', byteLength: Buffer.byteLength(cast) })
  expect(recording!.durationMs).toBeGreaterThan(0)
})

test('the logs of local terminals take no more space than recordings may, and marked ones stay', async () => {
  const { app, personal, sessionLogs } = await start()
  await app.settings.set({ 'recording.storageMb': 16 })
  // The index serves as the start time, so the logs start at 0, 1, 2 and 3, and the one at 1 is
  // bookmarked.
  for (const [startedAt, bookmarked] of [false, true, false, false].entries()) {
    const id = newId()
    sessionLogs.begin({
      type: 'session_log',
      id,
      vaultId: personal.id,
      createdAt: startedAt,
      updatedAt: startedAt,
      hostId: null,
      hostLabel: '',
      protocol: 'local',
      startedAt,
      endedAt: startedAt,
      byteLength: 0,
      chunkCount: 0,
      truncated: false,
      charset: 'UTF-8',
      cols: 80,
      rows: 24,
      bookmarked,
      comment: '',
      authorUserId: null,
      deviceName: 'test',
    })
    // Reports a size of 7 MB for each log. The unmarked ones reach 21 MB with the fourth, over the
    // limit of 16, so the oldest goes and 14 MB remain.
    await sessionLogs.save(id, { sizes: [7 * 2 ** 20], isOver: true })
    await sessionLogs.end(id)
  }
  // The bookmarked log stays and does not count: with it, the three would take 21 MB and another
  // would have to go. A set is compared because the order does not matter here.
  const logs = await app.entities.list('session_log', personal.id)
  expect(new Set(logs.map(({ startedAt }) => startedAt))).toEqual(new Set([1, 2, 3]))
})
