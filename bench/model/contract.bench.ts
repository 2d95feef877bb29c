// What the main process has to load before it can answer a window, and the cost of the longest answer.
import { makeLibrary } from '../../test/profile/library.ts'

async function time<Value>(what: string, run: () => Value): Promise<Awaited<Value>> {
  const start = performance.now()
  const value = await run()
  console.log(`${what}: ${(performance.now() - start).toFixed(0)} ms`)
  return value
}

const [{ Entity }] = await time('the records and the core protocol, which are needed anyway', () =>
  Promise.all([import('#core-model/records/entities'), import('#rpc/methods')]),
)
const { invokeContract } = await time('the schemas of all requests on top', () => import('#contract/ipc/invoke'))
await time('those of events and sends', () => import('#contract/ipc/messages'))

const rows = makeLibrary().hosts.map((host) => ({ ...host, revision: 1, dirty: false, localOnly: false }))
await time('20,000 hosts checked as a profile opens', () => rows.map((row) => Entity.parse(row)))
await time('and again on their way to a window', () => invokeContract['entities.list'].out.safeParse(rows))
