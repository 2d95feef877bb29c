import { type ConfigOverrides, INHERITABLE_FIELDS, type InheritableField } from '#core-model/hosts/host-config'
import type { Group, Host } from '#core-model/hosts/hosts'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import { findIn } from '#core-model/records/vault-records'
import { mapInSlices } from '#store/time-slice'
import type { StoredRecord } from '#store/types'
import type { EntityService } from '../context.ts'
import { loadResolveSnapshot, type ResolveSnapshot } from '../hosts/hosts.ts'
import { ROUTE_FIELDS } from '../hosts/inherited-route.ts'

const LOGIN_FIELDS = ['username', 'password', 'keyId'] as const
/** The route depends on the new place, and the parts of a login on each other. */
const SEPARATE_FIELDS: readonly InheritableField[] = [...ROUTE_FIELDS, ...LOGIN_FIELDS, 'identityId']

/**
 * Gives hosts and groups that leave their group the settings that they had from it, so that they connect as before.
 * Those that leave together with their group keep inheriting.
 */
export async function withInherited(
  entities: EntityService,
  chosen: readonly StoredRecord[],
): Promise<readonly StoredRecord[]> {
  if (!chosen.some((record) => 'config' in record && record.parentGroupId !== null)) return chosen
  const snapshot = await loadResolveSnapshot(entities)
  const ids = new Set(chosen.map(({ id }) => id))
  return mapInSlices(chosen, (record) => {
    if (!('config' in record) || isInChosenGroup(record, ids, snapshot)) return record
    const label = record.type === 'host' ? record.label : record.name
    const resolved = snapshot.resolve({ ...record, label })
    return { ...record, config: { ...record.config, ...inheritedSettings(record, resolved) } }
  })
}

function isInChosenGroup(
  { vaultId, parentGroupId }: Host | Group,
  ids: ReadonlySet<string>,
  { groups }: ResolveSnapshot,
) {
  const passed = new Set<string>()
  for (
    let id = parentGroupId;
    id !== null && !passed.has(id);
    id = findIn(vaultId, groups, id)?.parentGroupId ?? null
  ) {
    if (ids.has(id)) return true
    passed.add(id)
  }
  return false
}

function inheritedSettings({ config }: Host | Group, resolved: ResolvedHostConfig): ConfigOverrides {
  const fields = INHERITABLE_FIELDS.filter((field) => !SEPARATE_FIELDS.includes(field))
  const settings = valuesOf(fields, 'group', resolved)
  // An identity of its own, or the person's own login, replaces whatever the groups say.
  if (config.identityId || resolved.credentialsFromPersonal.value) return settings
  const { identityId } = resolved
  const isWhole = LOGIN_FIELDS.every((field) => resolved[field].source.kind === 'identity')
  if (identityId.value !== null && isWhole) return { ...settings, identityId: identityId.value }
  // Some fields of the identity are replaced, and it would replace them in turn if it stood beside them.
  const login = { ...valuesOf(LOGIN_FIELDS, 'group', resolved), ...valuesOf(LOGIN_FIELDS, 'identity', resolved) }
  return { ...settings, ...login, ...(identityId.source.kind === 'group' && { identityId: null }) }
}

function valuesOf(
  fields: readonly InheritableField[],
  source: 'group' | 'identity',
  resolved: ResolvedHostConfig,
): ConfigOverrides {
  const inherited = fields.filter((field) => resolved[field].source.kind === source)
  return Object.fromEntries(inherited.map((field) => [field, resolved[field].value]))
}
