// Three computers join an account or a folder while lines are cut, applications are killed and passwords are to stay on
// some of them. Pass a seed as argument to repeat the edits, in roughly the same order. A failure lists what has happened.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { tryToLosePasswords } from '../../test/main/joining-trial.ts'
import { startAccountServerProcess } from '../../test/servers/account-server-process.ts'
import { random } from '../shared/random.ts'

const ROUNDS = 20
const STEPS = 40

for (let round = 1; round <= ROUNDS; round++) {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-join-'))
  const server = round % 2 === 0 ? undefined : await startAccountServerProcess(join(folder, 'server'))
  const events: string[] = []
  const note = (event: string) => void events.push(event)
  const trial = { serverUrl: server?.url, folder, steps: STEPS, random, note }
  const { records, kills } = await tryToLosePasswords(trial).catch((error: unknown) => {
    console.log(events.join('\n'))
    throw error
  })
  console.log(`${round}: ${STEPS} steps, ${kills} kills, ${records} records, all of them on three computers`)
  await server?.stop()
  rmSync(folder, { recursive: true })
}
