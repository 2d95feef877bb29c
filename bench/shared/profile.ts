// Shared by the measurements of a large profile.
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import type { VelmarchApp } from '#services/app'
import { makeLibrary } from '../../test/profile/library.ts'

export async function fillProfile({ store, vaults }: VelmarchApp): Promise<void> {
  const { id: vaultId } = await vaults.personal()
  const { groups, hosts, tags, identities, keys } = makeLibrary(20_000, 500)
  const entries = [...tags, ...keys, ...identities, ...groups, ...hosts].map((item) => ({
    entity: { ...item, vaultId },
  }))
  await time('20,000 hosts in 500 groups stored in one transaction', () => store.putItems(entries))
}

/** Prints the duration, and how long terminals were blocked: 50 ms is the limit. */
export async function time<Result>(what: string, run: () => Promise<Result>): Promise<Result> {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  // The monitor needs a tick before and after the measured time.
  await sleep(3)
  const start = performance.now()
  const result = await run()
  const took = performance.now() - start
  await sleep(3)
  delay.disable()
  console.log(`${what}: ${took.toFixed(1)} ms, event loop held up ${(delay.max / 1e6).toFixed(0)} ms at most`)
  return result
}
