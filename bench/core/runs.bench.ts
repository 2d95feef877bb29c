// The steps of a macro, how much its waiting slows output, and a run on 40 hosts compared with four `ssh` at a time.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { type Macro, MacroRunner } from '#sessions/macros/runner'
import { SessionManager } from '#sessions/session/manager'
import { profileDeps } from '../../app/main/container/session-deps.ts'
import { FleetRuns } from '../../app/main/fleet/runs.ts'
import { startCore } from '../../test/core/core.ts'
import { hostRecords, openRequest, ScriptedPrompts } from '../../test/core/sessions.ts'
import { openProfile } from '../../test/profile/profile.ts'
import { startSshServer } from '../../test/servers/sshd.ts'
import { loginArguments } from '../shared/core-peers.ts'

const BYTES = 200_000_000
const HOSTS = 40
const PARALLEL = 4
const ROUNDS = 3

const [server, core, { app, personal, save }] = await Promise.all([startSshServer(), startCore(), openProfile()])
const deps = { ...profileDeps(() => app), linkedConnect: async () => null, core, prompts: new ScriptedPrompts() }
const sessions = new SessionManager(deps)
const macros = new MacroRunner()
const { key, host } = hostRecords(server, personal)
/**
 * Forty records of the same server, sharing one key, so the run makes 40 logins without needing 40
 * machines.
 */
const hosts = Array.from({ length: HOSTS }, () => hostRecords(server, personal, { keyId: key.id }).host)
// Must come before a session is opened, because sessions and runs are given just the ids of hosts.
await save(key, host, ...hosts)

const macroOf = (script: string): Macro => ({
  name: '',
  script,
  render: async (text) => text,
  // The scripts here use no secrets, so a request for one fails instead of waiting for an answer.
  secret: () => Promise.reject(new Error('No step asks for a secret')),
})

/** In megabytes a second. */
async function print(wait?: string): Promise<number> {
  const { sessionId } = await sessions.open(openRequest({ hostId: host.id }))
  sessions.session(sessionId).hooks.data.on(async () => {})
  // Starts before the output, so the wait has to look through it. The printed line has no
  // "password for", `#` or `$`, so it cannot end either wait.
  const run = wait ? macros.start(sessions, sessions.session(sessionId), macroOf(wait)) : null
  const start = performance.now()
  // `stty -opost` stops the terminal from turning a newline into two characters, so the bytes that
  // arrive from `head` are as many as `BYTES`.
  sessions.write(
    [sessionId],
    `stty -opost; yes 'the service answered in 12 ms, as it should' | head -c ${BYTES}; exit\r`,
  )
  await core.stream(sessions.session(sessionId).info().sid!).exited
  // Taken before the macro and the session are wound up. 200,000,000 bytes in 1000 ms give 200
  // MB/s.
  const rate = BYTES / 1000 / (performance.now() - start)
  await run?.done
  await sessions.close(sessionId)
  return rate
}

/** Milliseconds from the host's output to the next text that is sent to it. */
async function stepTime(steps = 100): Promise<number> {
  const { sessionId } = await sessions.open(openRequest({ hostId: host.id }))
  // The host has to do the sum: the echoed command reads `$((0+1000))x`, which does not contain
  // `1000x`, so the wait is met by the command's output and not by its echo. The numbers run from
  // 1000 to 1099, so no step matches an earlier result.
  const script = Array.from({ length: steps }, (_, at) => `send echo $((${at}+1000))x\nwait for "${at + 1000}x"`).join(
    '\n',
  )
  const times: number[] = []
  let heardAt = 0
  // Subscribed before the macro.
  sessions.session(sessionId).hooks.output.on(() => (heardAt = performance.now()))
  sessions.session(sessionId).hooks.input.on(() => times.push(performance.now() - heardAt))
  await macros.start(sessions, sessions.session(sessionId), macroOf(script))!.done
  await sessions.close(sessionId)
  // The first send follows no match and is dropped. With 100 steps, 99 times remain and index 98
  // is the slowest of them.
  return times.slice(1).toSorted((a, b) => a - b)[Math.floor((steps - 1) * 0.99)]!
}

async function runOnAll(): Promise<number> {
  const { promise, resolve } = Promise.withResolvers<void>()
  const runs = new FleetRuns({
    core: async () => core,
    sessions: async () => sessions,
    onBegun: () => {},
    label: async () => '',
    // Called with the state of the run as it changes. While it is running nothing happens; at the
    // end the promise resolves if the hosts are all done, and otherwise this throws.
    emit: ({ running, hosts: rows }) => {
      if (running) return
      if (rows.some(({ status }) => status !== 'done')) throw new Error('A host failed')
      resolve()
    },
  })
  const start = performance.now()
  await runs.start({ title: '', hostIds: hosts.map(({ id }) => id), script: async () => 'true' })
  // The time runs until the final state is emitted, not just until `start` returns.
  await promise
  return performance.now() - start
}

async function sshOnAll(): Promise<number> {
  const start = performance.now()
  // One iterator shared by the four workers: each takes the next entry when its `ssh` has closed,
  // so 40 logins are made, at most four at a time. The entry itself is not needed, as they all
  // stand for the same server.
  const queue = hosts.values()
  const worker = async () => {
    for (const _host of queue)
      await once(spawn('ssh', [...loginArguments(server), 'true'], { stdio: 'ignore' }), 'close')
  }
  await Promise.all(Array.from({ length: PARALLEL }, worker))
  return performance.now() - start
}

console.log(`match to next send: p99 ${(await stepTime()).toFixed(2)} ms`)
for (let round = 0; round < ROUNDS; round++) {
  // Awaited one after another, so the runs with a wait are compared with one that had the machine
  // to itself: 285 MB/s after 300 alone is printed as 0.95.
  const [alone, literal, prompt] = [
    await print(),
    await print('wait for "password for"'),
    await print('wait for /[#$] $/'),
  ]
  console.log(
    `output: ${alone.toFixed(0)} MB/s; beside a wait ${(literal / alone).toFixed(2)} × that, for a prompt ${(prompt / alone).toFixed(2)} ×`,
  )
  const [own, peer] = [await runOnAll(), await sshOnAll()]
  console.log(`${HOSTS} hosts: ${own.toFixed(0)} ms, ${(own / peer).toFixed(2)} × ssh`)
}

// Sessions are closed while the core they run on is still there.
await sessions.closeAll()
core.close()
await Promise.all([app.close(), server.stop()])
