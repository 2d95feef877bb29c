// What people wait for in an open profile with 20,000 hosts: a save, a connection.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openApp } from '../../test/profile/profile.ts'
import { fillProfile } from '../shared/profile.ts'

/**
 * Fills a profile once and then repeats small operations on it, reporting the median and the
 * slowest of each. The slowest matters as much, because a single long one is what people notice.
 * The limit in a label is printed and not enforced.
 */
const folder = mkdtempSync(join(tmpdir(), 'velmarch-services-'))
const app = await openApp(join(folder, 'velmarch.db'))
await fillProfile(app)
const hosts = await app.entities.listAll('host')

/**
 * Awaits each input before the next, so the times never overlap. `inputs` must not be empty, as
 * there would be no median to print. Of 500 sorted times it takes index 250, of five index 2.
 */
async function timeEach<Input>(what: string, inputs: readonly Input[], run: (input: Input) => Promise<unknown>) {
  const times = []
  for (const input of inputs) {
    const start = performance.now()
    await run(input)
    times.push(performance.now() - start)
  }
  const [median, slowest] = [times.toSorted((a, b) => a - b)[times.length >> 1]!, Math.max(...times)]
  console.log(`${what}: ${median.toFixed(2)} ms, the slowest ${slowest.toFixed(1)} ms`)
}

await timeEach('a saved host (2 ms at most)', hosts.slice(0, 500), (host) =>
  app.entities.save({ ...host, label: 'new' }),
)
await timeEach('what a connection needs', hosts.slice(0, 50), ({ id }) => app.hosts.buildConnectContext(id))
// Each size differs from the one before, so no call repeats the last value.
await timeEach('a changed setting', [12, 13, 14, 15, 16], (fontSize) => app.settings.set({ fontSize }))

await app.close()
rmSync(folder, { recursive: true })
