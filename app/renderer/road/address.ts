/*
 * Turns the typed line into a `Target` for the runtime, or into the problem to show.
 */
import { type ConnectInputError, parseConnectInput } from '#core-model/connect-input'
import type { Target } from '../workspace/runtime/runtime.ts'

/** Nothing typed is a terminal on this computer. */
export function readAddress(text: string): Target | { problem: ConnectInputError } {
  if (text.trim() === '') return { protocol: 'local', target: { local: {} } }
  const read = parseConnectInput(text)
  if (!read.ok) return { problem: read.error }
  const { username, address, port, jump } = read.link
  // Serves the final host and each jump alike: without a port it is 22, without a user name an
  // empty string.
  const hop = (hop: (typeof read.link.jump)[number]) => ({
    username: hop.username ?? '',
    address: hop.address,
    port: hop.port ?? 22,
  })
  return {
    protocol: 'ssh',
    target: { quick: { ...hop({ username, address, port }), ...(jump.length > 0 && { jump: jump.map(hop) }) } },
  }
}
