// A terminal, three forwards and a copy, with a fault at a random moment of every round. VELMARCH_FAULTS sets the
// number of rounds.
import { randomInt } from 'node:crypto'
import { FAULTS, startFaultRun } from '../../test/journeys/faults.ts'

const rounds = Number(process.env['VELMARCH_FAULTS'] ?? 30)
const hasCable = process.getuid?.() === 0
const faults = FAULTS.filter((fault) => hasCable || fault !== 'cable pulled')
const counts = new Map<string, number>()
const run = await startFaultRun({ hasCable })
try {
  for (let round = 0; round < rounds; round++) {
    const fault = faults[randomInt(faults.length)]!
    const outcome = `${fault}, copy ${await run.round(fault)}`
    counts.set(outcome, (counts.get(outcome) ?? 0) + 1)
  }
} finally {
  for (const outcome of [...counts.keys()].toSorted()) console.log(`${outcome}: ${counts.get(outcome)} times`)
  await run.stop()
}
console.log('every copy whole, the terminal and all forwards back every time, no port or login left')
