import type { Host } from '../hosts/hosts.ts'

/** Two hosts with the same key are taken for the same one when they come from two places, such as an import. */
export function hostKey({ label, address, config }: Pick<Host, 'label' | 'address' | 'config'>): string {
  return `${label.trim()}|${address.trim()}|${config.sshPort ?? config.telnetPort ?? 22}`.toLowerCase()
}
