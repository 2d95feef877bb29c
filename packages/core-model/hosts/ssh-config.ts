import type { ConfigOverrides } from './host-config.ts'

/** The settings of a linked host that the file decides. All others are the application's. */
export const FILE_KEYS = [
  'username',
  'sshPort',
  'keepaliveIntervalSec',
  'keepaliveCountMax',
  'agentForwarding',
  'hostChain',
] as const satisfies (keyof ConfigOverrides)[]

/** On a Host line such a name stands for many hosts. */
export function isPattern(name: string): boolean {
  return /[*?]|^!/.test(name)
}
