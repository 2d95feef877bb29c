import type { ConfigOverrides } from './host-config.ts'

/** The settings of a linked host that the ssh config file determines. The application determines all others. */
export const FILE_KEYS = [
  'username',
  'sshPort',
  'keepaliveIntervalSec',
  'keepaliveCountMax',
  'agentForwarding',
  'hostChain',
] as const satisfies (keyof ConfigOverrides)[]

/** Whether a name on a Host line is a pattern for several hosts. */
export function isPattern(name: string): boolean {
  return /[*?]|^!/.test(name)
}
