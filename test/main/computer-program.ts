// The application on one computer, in a process that can be killed at any step of its work. Answers the calls of
// `startComputer`.
import promises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { DatabaseSync } from 'node:sqlite'
import type { InvokeChannel } from '#contract/ipc/channels'
import type { InvokeAnswer, InvokePayload } from '#contract/ipc/invoke'
import { setLogSink } from '#core-model/logger'
import type { Entity } from '#core-model/records/entities'
import type { Settings } from '#core-model/settings/settings'
import { createAccountSync } from '#sync/account/port'
import { CHEAP_KDF } from '../profile/profile.ts'
import { CHEAP } from './accounts.ts'
import { startContainer } from './container.ts'

export type ComputerCalls = typeof calls

/**
 * Infinity stays Infinity when it is decremented, so nothing is killed until `killAfter` sets a
 * finite number.
 */
let stepsToLive = Infinity
/** The number of requests that still get through, and whether the last one is answered. */
let line = { requests: Infinity, isAnswered: true }

// A transaction, a file and a request have each happened or not, and somebody may hear of them.
const exec: (this: DatabaseSync, sql: string) => void = Reflect.get(DatabaseSync.prototype, 'exec')
// With a step on each side, the process can die before the transaction is stored, or after it is
// stored but before the caller learns of it.
DatabaseSync.prototype.exec = function (sql) {
  if (sql !== 'COMMIT') return exec.call(this, sql)
  step()
  exec.call(this, sql)
  step()
}
/**
 * The originals are taken out first, since the replacements below would otherwise call themselves.
 */
const { rename, rm } = promises
promises.rename = (from, to) => inSteps(() => rename(from, to))
promises.rm = (path, options) => inSteps(() => rm(path, options))
// Named imports of these functions in other modules keep pointing to the originals until this call
// updates them.
syncBuiltinESMExports()

const [dir = '', deviceName = ''] = process.argv.slice(2)
setLogSink(() => {})
const app = await startContainer({
  dir,
  kdf: { secrets: CHEAP_KDF, lock: CHEAP_KDF, folderSync: CHEAP_KDF },
  createSync: createAccountSync({
    deviceName,
    platform: 'linux',
    appVersion: '1.0.0',
    kdfCost: CHEAP,
    // With `requests: 2` and no answer for the last, the first of three successive requests works,
    // the second reaches the server but its answer is dropped, and the third fails unsent.
    async fetch(url, request) {
      if (line.requests-- <= 0) throw new TypeError('fetch failed')
      const answer = await inSteps(() => fetch(url, request))
      if (line.requests === 0 && !line.isAnswered) throw new TypeError('fetch failed')
      return answer
    },
  }),
})
const { entities, settings, folderSync, account, vaults } = app.container.app

/**
 * The keys are the method names that arrive in messages, and the type of this object is what the
 * other process sees. Results must survive being sent between processes.
 */
const calls = {
  invoke: <Channel extends InvokeChannel>(
    channel: Channel,
    input?: InvokePayload<Channel>,
  ): Promise<InvokeAnswer<Channel>> => app.invoke(channel, input),
  save: (entity: Entity) => entities.save(entity),
  hosts: () => entities.listAll('host'),
  groups: () => entities.listAll('group'),
  identities: () => entities.listAll('identity'),
  vault: () => vaults.personal(),
  settings: async () => settings.get(),
  set: (changes: Partial<Settings>) => settings.set(changes),
  joinFolder: (location: string) =>
    folderSync.enable({ location, label: 'shared', passphrase: 'a passphrase of several words' }),
  hasJoined: async () => folderSync.isOn || (await account.status()).mode === 'account',
  cutLine: async (after: typeof line) => void (line = after),
  // After `killAfter(3)`, three steps pass and the fourth kills the process. With 0, the first
  // step does.
  killAfter: async (steps: number) => void (stepsToLive = steps),
  quit: () => app.close(),
}

process.on('message', async ({ id, name, input }: { id: number; name: keyof ComputerCalls; input: unknown[] }) => {
  // An error crosses as text only. The caller gets a new Error whose message contains it, so
  // callers can tell errors apart only by their words.
  const answer = await Promise.resolve(Reflect.apply(calls[name], calls, input)).then(
    (value) => ({ id, value }),
    (error: unknown) => ({ id, error: String(error) }),
  )
  process.send!(answer)
  // Disconnecting comes after the answer is sent, and leads to the exit below.
  if (name === 'quit') process.disconnect!()
})
// The test has ended, or this was its last call.
process.once('disconnect', () => process.exit())
// Sent last, when the application runs and the message handler is in place, so no call can come
// too early.
process.send!('started')

function step(): void {
  // SIGKILL cannot be caught, so no `finally` block or exit handler gets to tidy up.
  if (--stepsToLive < 0) process.kill(process.pid, 'SIGKILL')
}

/**
 * If `run` fails, its error passes through and the second step is not counted.
 */
async function inSteps<Result>(run: () => Promise<Result>): Promise<Result> {
  step()
  const result = await run()
  step()
  return result
}
