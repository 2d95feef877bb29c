// Three computers join an account or a folder while lines are cut and passwords are to stay on some of them. Pass a seed
// as argument to repeat the edits, in roughly the same order.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setLogSink } from '#core-model/logger'
import { tryToLosePasswords } from '../../test/main/joining-trial.ts'
import { startAccountServerProcess } from '../../test/servers/account-server-process.ts'
import { random } from '../shared/random.ts'

const ROUNDS = 20
const STEPS = 40

// Cut lines are logged thousands of times.
setLogSink(() => {})
for (let round = 1; round <= ROUNDS; round++) {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-join-'))
  const server = round % 2 === 0 ? undefined : await startAccountServerProcess(join(folder, 'server'))
  const { records } = await tryToLosePasswords({ serverUrl: server?.url, folder, steps: STEPS, random })
  console.log(`${round}: ${STEPS} steps, ${records} records, all of them on three computers`)
  await server?.stop()
  rmSync(folder, { recursive: true })
}
