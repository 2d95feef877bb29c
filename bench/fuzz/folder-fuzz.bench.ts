// Three profiles edit while an unreliable sync tool copies the files of their folders. Pass a seed as argument to
// repeat the edits, in roughly the same order.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setLogSink } from '#core-model/logger'
import { tryToLoseFolderEdits } from '../../test/profile/folder-trial.ts'
import { random } from '../shared/random.ts'

const ROUNDS = 5
const STEPS = 400

// Truncated and missing files are logged thousands of times.
setLogSink(() => {})
for (let round = 1; round <= ROUNDS; round++) {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-folder-'))
  const { hosts, statuses } = await tryToLoseFolderEdits({ folder, devices: 3, steps: STEPS, random })
  console.log(`${round}: ${STEPS} steps, ${hosts} hosts, all of them equal on three devices`)
  console.log('   files of each:', ...statuses[0]!.devices.map(({ files }) => files))
  rmSync(folder, { recursive: true })
}
