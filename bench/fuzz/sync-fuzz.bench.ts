// Three devices edit while answers are lost and the account server is killed or restored from a backup. Pass a seed as
// argument to repeat the edits, in roughly the same order.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setLogSink } from '#core-model/logger'
import { startAccountServerProcess } from '../../test/servers/account-server-process.ts'
import { tryToLoseEdits } from '../../test/servers/sync-trial.ts'
import { random } from '../shared/random.ts'

const ROUNDS = 5
const STEPS = 400

// Unreadable items and failed requests are logged thousands of times.
setLogSink(() => {})
for (let round = 1; round <= ROUNDS; round++) {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-sync-'))
  const server = await startAccountServerProcess(join(folder, 'server'))
  const { hosts } = await tryToLoseEdits({
    server: { url: server.url, restart: server.killAndRestart, backUp: server.backUp },
    folder,
    steps: STEPS,
    random,
  })
  console.log(`${round}: ${STEPS} steps, ${hosts} hosts, all of them equal on three devices`)
  await server.stop()
  rmSync(folder, { recursive: true })
}
