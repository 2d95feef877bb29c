// One profile, killed a hundred times in the middle of long writes.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { killDuring, STEPS } from '../../test/journeys/killed/kill.ts'

/**
 * Every round uses the same database file, so each one opens what the last killing left. The steps
 * take turns, and the deaths are counted by the step that `killDuring` returned, not by the one
 * asked for.
 */
const folder = mkdtempSync(join(tmpdir(), 'velmarch-killed-'))
const deaths: string[] = []
for (let round = 0; round < 100; round++)
  deaths.push(await killDuring(STEPS[round % STEPS.length]!, join(folder, 'velmarch.db'), 1000))
for (const step of STEPS) console.log(`killed in ${step}: ${deaths.filter((death) => death === step).length} times`)
console.log('it opened every time, with every batch whole')
rmSync(folder, { recursive: true })
