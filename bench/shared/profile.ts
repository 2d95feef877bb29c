// Shared by the measurements of a large profile.
import { setTimeout as sleep } from 'node:timers/promises'
import type { VelmarchApp } from '#services/app'
import { type Library, makeLibrary } from '../../test/profile/library.ts'

/** With another `idStart`, the same records get other ids, like those that another computer has imported. */
export async function fillProfile({ store, vaults }: VelmarchApp, idStart = '01900000'): Promise<void> {
  const { id: vaultId } = await vaults.personal()
  const library: Library = JSON.parse(JSON.stringify(makeLibrary(20_000, 500)).replaceAll('01900000', idStart))
  const { groups, hosts, tags, identities, keys } = library
  const entries = [...tags, ...keys, ...identities, ...groups, ...hosts].map((item) => ({
    entity: { ...item, vaultId },
  }))
  await time('20,000 hosts in 500 groups stored in one transaction', () => store.putItems(entries))
}

/**
 * Prints the duration, and the longest turn of the event loop, during which terminals are blocked: 50 ms is the limit.
 * Does not count the time in which other programs had the processor.
 */
export async function time<Result>(what: string, run: () => Promise<Result>): Promise<Result> {
  let before = { ms: performance.now(), cpu: cpuMs() }
  let longest = 0
  const afterTurn = () => {
    const now = { ms: performance.now(), cpu: cpuMs() }
    longest = Math.max(longest, Math.min(now.ms - before.ms, now.cpu - before.cpu))
    before = now
    next = setImmediate(afterTurn)
  }
  let next = setImmediate(afterTurn)
  const start = performance.now()
  const result = await run()
  const took = performance.now() - start
  // What listeners do afterwards.
  await sleep(100)
  clearImmediate(next)
  console.log(`${what}: ${took.toFixed(1)} ms, event loop held up ${longest.toFixed(0)} ms at most`)
  return result
}

/** The processor time of this thread. */
function cpuMs(): number {
  const { user, system } = process.threadCpuUsage()
  return (user + system) / 1000
}
