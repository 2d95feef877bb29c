// The overhead of the session services over the core: for a terminal's output, and for connecting with a large library.
import type { StreamState } from '#rpc/stream'
import { SessionExtras } from '#sessions/typing/session-extras'
import { SessionManager } from '#sessions/session/manager'
import { OSC_133_A } from '#sessions/session/prompt-watch'
import { profileDeps } from '../../app/main/container/session-deps.ts'
import { hopTo, startCore } from '../../test/core/core.ts'
import { makeLibrary } from '../../test/profile/library.ts'
import { openProfile } from '../../test/profile/profile.ts'
import { hostRecords, openRequest, ScriptedPrompts } from '../../test/core/sessions.ts'
import { startSshServer } from '../../test/servers/sshd.ts'

/**
 * The shell prints exactly this many bytes, and the report divides by it. Bytes per millisecond
 * divided by 1000 are MB/s: 200,000,000 bytes in 500 ms come out as 400.
 */
const BYTES = 200_000_000
/**
 * Without `-opost` the terminal would turn each newline into two bytes, and more than BYTES would
 * arrive. The `exit` ends the shell, which is what `stream.exited` waits for.
 */
const PRINT = `stty -opost; yes 'the service answered in 12 ms, as it should' | head -c ${BYTES}; exit\r`
const ROUNDS = 5

const [server, core, { app, store, personal, save }] = await Promise.all([startSshServer(), startCore(), openProfile()])
const deps = { ...profileDeps(() => app), linkedConnect: async () => null, core, prompts: new ScriptedPrompts() }
const sessions = new SessionManager(deps)
const extras = new SessionExtras(sessions, deps)
const plain = hostRecords(server, personal)
const marked = hostRecords(server, personal, { shellIntegration: true })
// Both hosts must be stored before the first round, because `openSession` passes only the id of a
// host.
await save(plain.key, plain.host, marked.key, marked.host)
await store.transaction(async (inner) => {
  for (const other of makeLibrary().hosts) await inner.putItem({ ...other, vaultId: personal.id })
})

async function openBare(): Promise<StreamState> {
  const { connId } = await core.request('conn.open', { hops: [hopTo(server)] })
  const stream = core.stream((await core.request('shell.open', { connId, termType: 'xterm', cols: 80, rows: 24 })).sid)
  stream.onData(() => {})
  return stream
}

/**
 * The timing loop calls this without an argument and so gets the plain host; `openMarked` passes
 * the marked one.
 */
async function openSession({ host } = plain): Promise<StreamState> {
  const { sessionId } = await sessions.open(openRequest({ hostId: host.id }))
  sessions.session(sessionId).hooks.data.on(async () => {})
  return core.stream(sessions.session(sessionId).info().sid!)
}

/** Connecting takes until the shell has printed its first mark. */
async function openMarked(): Promise<StreamState> {
  const stream = await openSession(marked)
  // The session just opened is taken to be the last in the list, which holds as the ways are
  // opened one after another.
  const { sessionId } = sessions.list().at(-1)!
  const { promise, resolve } = Promise.withResolvers<void>()
  const stop = sessions
    .session(sessionId)
    .hooks.output.on((bytes) => Buffer.from(bytes).includes(OSC_133_A) && resolve())
  // The search for the mark must be off before the stream is returned, or it would run over the
  // printed output and count in `printMs`.
  await promise.finally(stop)
  return stream
}

/**
 * Infinity lets the first round win each `Math.min`. The functions are kept themselves, as their
 * names label the report.
 */
const ways = [openSession, openMarked, openBare].map((open) => ({ open, connectMs: Infinity, printMs: Infinity }))
for (let round = 0; round < ROUNDS; round++) {
  for (const way of ways) {
    const start = performance.now()
    const stream = await way.open()
    const opened = performance.now()
    stream.write(PRINT)
    await stream.exited
    // The fastest of the rounds counts, so a single slow round does not change the result.
    way.connectMs = Math.min(way.connectMs, opened - start)
    way.printMs = Math.min(way.printMs, performance.now() - opened)
  }
}
for (const { open, connectMs, printMs } of ways)
  console.log(
    `${open.name.padEnd(12)} connect ${connectMs.toFixed(0)} ms, output ${(BYTES / printMs / 1000).toFixed(0)} MB/s`,
  )

await Promise.all([extras.dispose(), sessions.closeAll()])
core.close()
await Promise.all([app.close(), server.stop()])
