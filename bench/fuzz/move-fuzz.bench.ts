// Three devices edit while they move between a shared folder and an account. Pass a seed as argument to repeat the edits,
// in roughly the same order.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setLogSink } from '#core-model/logger'
import { startAccountServerProcess } from '../../test/servers/account-server-process.ts'
import { tryToLoseMovedEdits } from '../../test/servers/moving-trial.ts'
import { random } from '../shared/random.ts'

const ROUNDS = 20
const STEPS = 60

// Each device reports what it syncs.
setLogSink(() => {})
for (let round = 1; round <= ROUNDS; round++) {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-move-'))
  const shared = join(folder, 'shared')
  mkdirSync(shared)
  const server = await startAccountServerProcess(join(folder, 'server'))
  const start = round % 2 === 0 ? 'folder' : 'account'
  const { hosts } = await tryToLoseMovedEdits({ server, folder: shared, start, steps: STEPS, random })
  console.log(`${round}: ${STEPS} steps, ${hosts} hosts, all of them equal on three devices`)
  await server.stop()
  rmSync(folder, { recursive: true })
}
