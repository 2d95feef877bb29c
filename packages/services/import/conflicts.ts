import type { Host } from '#core-model/hosts/hosts'
import type { ImportDraft, ImportPreview } from '#core-model/records/import-records'
import { mapInSlices } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { loadResolveSnapshot } from '../hosts.ts'

/**
 * Finds hosts of the draft that match existing ones by label, address and port. The port may be the host's own or an
 * inherited one, because an export writes inherited values into each host.
 */
export async function findConflicts(
  entities: EntityService,
  draft: ImportDraft,
  vaultId: string | undefined,
): Promise<ImportPreview['conflicts']> {
  const snapshot = await loadResolveSnapshot(entities)
  const linkedIds = await linkedHostIds(entities)
  const byName = new Map<string, Host[]>()
  await mapInSlices(snapshot.hosts.values(), (host) => {
    if (vaultId !== undefined && host.vaultId !== vaultId) return
    const namesakes = byName.get(nameOf(host)) ?? []
    namesakes.push(host)
    byName.set(nameOf(host), namesakes)
  })

  const groupPorts = new Map(draft.groups.map(({ draftId, config }) => [draftId, config.sshPort]))
  const conflicts = await mapInSlices(draft.hosts, (host) => {
    const { draftId, parentDraftId, config, dedupeKey } = host
    const port = config.sshPort ?? groupPorts.get(parentDraftId ?? '') ?? 22
    const isSame = (saved: Host) =>
      (saved.config.sshPort ?? 22) === (config.sshPort ?? 22) || snapshot.resolve(saved).sshPort.value === port
    const namesakes = byName.get(nameOf(host)) ?? []
    const existing = namesakes.find(isSame)
    // Moved to the end, so that several hosts that differ only in their login are matched with different existing ones.
    if (existing) namesakes.push(...namesakes.splice(namesakes.indexOf(existing), 1))
    return (
      existing && { draftId, existingId: existing.id, dedupeKey, ...(linkedIds.has(existing.id) && { isLinked: true }) }
    )
  })
  return conflicts.filter((conflict) => conflict !== undefined)
}

/** The hosts that mirror the person's ssh_config file: any change of them would be written there. */
export async function linkedHostIds(entities: EntityService): Promise<ReadonlySet<string>> {
  return new Set((await entities.listAll('host')).filter(({ localOnly }) => localOnly).map(({ id }) => id))
}

function nameOf({ label, address }: Pick<Host, 'label' | 'address'>): string {
  return JSON.stringify([label, address.trim().toLowerCase()])
}
