/*
 * Turns one direct TCP connection attempt into a reachability state, or into unknown with a reason
 * when such an attempt would say nothing about the host.
 */
import type { Reachability } from '#contract/ipc/views/host-status'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import type { CoreClient } from '#rpc/client'
import type { LinkedConnect } from '../connect/ports.ts'
import { DEFAULT_SSH_PORT } from '../connect/spec.ts'
import type { ResolvedTarget } from '../connect/target.ts'

const REACH_TIMEOUT_MS = 3000

/**
 * Tries one TCP connection from this device, without a login. Skips hosts that are reached through a proxy or a jump
 * host.
 */
export async function probeReachability(
  core: CoreClient,
  { address, ctx: { resolved, hops } }: ResolvedTarget,
  linked?: LinkedConnect | null,
): Promise<Reachability> {
  // The first check that matches gives the reason, so a host with both a jump host and a proxy
  // reports jump.
  if (resolved.hostChain.value?.length || hops.length > 0) return { state: 'unknown', why: 'jump' }
  if (resolved.proxy.value || linked?.proxyCommand) return { state: 'unknown', why: 'proxy' }
  // Without its knock, the port could look closed although the host is up.
  if (resolved.knockSequence.value) return { state: 'unknown', why: 'knock' }
  const { outcome, ms = 0 } = await core.request('net.probe', {
    host: normalizeHostAddress(address),
    port: resolved.sshPort.value ?? DEFAULT_SSH_PORT,
    timeoutMs: REACH_TIMEOUT_MS,
  })
  return outcome === 'open' ? { state: 'up', ms } : { state: 'down', outcome }
}
