// A company of twelve works for weeks, while its account server is set back or emptied. Pass a seed as argument to repeat
// a run, in roughly the same order.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setLogSink } from '#core-model/logger'
import { LIMITS, readConfig } from '../../server/config.ts'
import { startServer } from '../../server/server.ts'
import { backUpData } from '../../test/servers/account-server-process.ts'
import { freePort } from '../../test/servers/servers.ts'
import { tryToBreakTeam } from '../../test/servers/team-trial.ts'
import { random } from '../shared/random.ts'

const ROUNDS = Number(process.env['ROUNDS'] ?? 5)
const STEPS = 120
const PEOPLE = 12

setLogSink(() => {})
// Weeks pass in a minute.
const unlimited = Object.fromEntries(Object.keys(LIMITS).map((name) => [name, { max: 1e9, withinMs: 1 }]))
for (let round = 1; round <= ROUNDS; round++) {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-team-'))
  const data = join(folder, 'server')
  const environment = { VELMARCH_SERVER_PORT: String(await freePort()), VELMARCH_SERVER_DATA: data }
  const config = { ...readConfig(environment), limits: { ...LIMITS, ...unlimited } }
  // restart replaces this server, so the close at the end of the round has to read the variable
  // again.
  let server = await startServer(config)
  // Changes the data only between closing and starting, while no server has it open. The same
  // config keeps the address, so the members find the new server where the old one was.
  const restart = async (whileDown: () => void) => {
    await server.close()
    whileDown()
    server = await startServer(config)
  }
  const story: string[] = []
  // Copies the data now and returns a function that later sets the server back to this moment.
  const backUp = () => {
    const restore = backUpData(data)
    return () => restart(restore)
  }
  try {
    // The trial can harm the server in two ways: by setting it back to a backup, or by deleting
    // its database while it is down.
    const { members, people, epoch, again } = await tryToBreakTeam({
      server: { url: config.url, backUp, empty: () => restart(() => rmSync(join(data, 'velmarch.db'))) },
      folder,
      people: PEOPLE,
      steps: STEPS,
      random,
      tell: (text) => void story.push(text),
    })
    console.log(
      `${round}: ${STEPS} steps, ${epoch} changes, ${members} of ${people} people are in, as they should; ${again} had to be invited again`,
    )
  } catch (error) {
    // The story is printed only for a round that fails. The error then skips the removal below, so
    // the folder of that round stays for inspection.
    console.log(story.join('\n'))
    throw error
  }
  await server.close()
  rmSync(folder, { recursive: true })
}
