import type { HostNames } from '#core-model/hosts/host-names'
import type { Host } from '#core-model/hosts/hosts'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import { csvCell } from '#core-model/text/csv'
import { inNameOrder } from '../../../state/host-names.ts'
import type { LastUsed } from '../model/sorting.ts'

export type InventoryRow = ReturnType<typeof inventoryRows>[number]

const HEADER = ['host', 'address', 'os', 'version', 'arch', 'lastSeen']

/** What the last connection to each host has found out, sorted by label. */
export function inventoryRows(hosts: readonly Host[], lastUsed: LastUsed, nameOf: HostNames) {
  return inNameOrder(hosts, nameOf).map((host) => {
    const os = resolveOs(host)
    return {
      vaultId: host.vaultId,
      label: nameOf(host),
      address: host.address,
      os: os?.name ?? null,
      version: os?.version ?? null,
      arch: host.osArch ?? null,
      lastSeen: lastUsed.get(host.id) ?? null,
    }
  })
}

export function inventoryCsv(rows: readonly InventoryRow[]): string {
  const lines = rows.map(({ label, address, os, version, arch, lastSeen }) => {
    return [label, address, os, version, arch, lastSeen === null ? null : new Date(lastSeen).toJSON()]
  })
  return [HEADER, ...lines].map((cells) => `${cells.map(csvCell).join(',')}\r\n`).join('')
}
