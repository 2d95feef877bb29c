import { errorWithText } from '#core-model/error-text'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import type { CoreClient } from '#rpc/client'
import type { Endpoint } from '#rpc/types'
import { sleep } from './cancel.ts'

const WAKE_POLL_MS = 2000
/** The shortest timeout that the core accepts for a probe. */
const PROBE_MIN_MS = 100

export interface WakeWait {
  /** Undefined for a host that cannot be reached directly from here. Then the whole time is waited. */
  probe?: Endpoint
  waitMs: number
  clock: () => number
  sleep?: typeof sleep
  signal?: AbortSignal
}

export async function sendWake(core: CoreClient, resolved: ResolvedHostConfig, label: string): Promise<void> {
  const { wakeMac, wakeAddress, wakePort } = resolved
  if (!wakeMac.value) throw errorWithText('WAKE_NOT_SET', { host: label })
  await core.request('wol.send', {
    mac: wakeMac.value,
    address: wakeAddress.value || undefined,
    port: wakePort.value ?? undefined,
  })
}

/** Returns whether the host has responded. */
export async function waitForWake(core: CoreClient, wait: WakeWait): Promise<boolean> {
  const { probe, waitMs, clock, sleep: pause = sleep, signal } = wait
  if (!probe) {
    await pause(waitMs, signal)
    return false
  }
  const deadline = clock() + waitMs
  for (let start = clock(); start < deadline; start = clock()) {
    const timeoutMs = Math.max(PROBE_MIN_MS, Math.min(WAKE_POLL_MS, deadline - start))
    const { outcome } = await core.request('net.probe', { ...probe, timeoutMs }, { signal })
    if (outcome === 'open') return true
    const rest = Math.min(start + WAKE_POLL_MS, deadline) - clock()
    if (rest > 0) await pause(rest, signal)
  }
  return false
}
