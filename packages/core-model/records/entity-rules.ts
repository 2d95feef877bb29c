/*
 * Checks rules that depend on other records or on a whole list or tree. The caller passes in the
 * records or a lookup, and gets problems back as values with the path of the field, so nothing is
 * thrown for a broken rule. The checks of lists collect every problem before `result` turns them
 * into a failure or OK. The references of a record are listed separately from the check of their
 * vaults, so the list can also be used alone.
 */
import type { EntityType } from '../base.ts'
import type { Entity } from './entities.ts'
import type { ConfigOverrides } from '../hosts/host-config.ts'
import type { Group, Host, Tag } from '../hosts/hosts.ts'
import { tagKey } from './tags.ts'
import { MAX_PANES_PER_TAB } from './workspace-limits.ts'
import { countPanes, type WorkspaceTemplate } from './workspace.ts'

interface RuleProblem {
  /** The path of the field, with list positions as numbers after a dot. */
  path: string
  code: 'GROUP_CYCLE' | 'CHAIN_CYCLE' | 'CHAIN_MISSING' | 'CROSS_VAULT_REF' | 'TOO_MANY_PANES' | 'TAG_DUPLICATE'
  message: string
}
export type RuleResult = { ok: true } | { ok: false; errors: RuleProblem[] }
/**
 * Shared by all checks that succeed, so it must not be changed by a caller.
 */
export const OK: RuleResult = { ok: true }

/**
 * A caller that checks many records can pass a map, which is used as it is instead of being built
 * again for each check.
 */
type Records<Item> = readonly Item[] | ReadonlyMap<string, Item>

/** Checks whether the group can have this parent. */
export function validateGroupParent(
  groupId: string,
  newParentId: string | null,
  groups: Records<Pick<Group, 'id' | 'parentGroupId'>>,
): RuleResult {
  const groupsById = toMap(groups)
  const visited = new Set<string>()
  // Walks up from the new parent. With b under a and c under b, moving a under c visits c, b and
  // then a, which is the cycle. A parent that is not in the list ends the walk like a root does,
  // and `visited` ends it if the stored groups already form a circle.
  for (let id = newParentId; id !== null && !visited.has(id); id = groupsById.get(id)?.parentGroupId ?? null) {
    if (id === groupId) {
      const message =
        id === newParentId ? 'A group cannot be its own parent' : 'A group cannot be moved under its own descendant'
      return result([{ path: 'parentGroupId', code: 'GROUP_CYCLE', message }])
    }
    visited.add(id)
  }
  return OK
}

/** Checks whether the host can be reached through these jump hosts, which are in the order of dialling. */
export function validateHostChain(
  host: Pick<Host, 'id'>,
  chain: readonly string[],
  hosts: Records<Pick<Host, 'id'>>,
): RuleResult {
  const hostsById = toMap(hosts)
  return result(
    chain.flatMap((id, index): RuleProblem[] => {
      const path = `config.hostChain.${index}`
      if (id === host.id) return [{ path, code: 'CHAIN_CYCLE', message: 'Host chain contains the target host' }]
      // `indexOf` gives the first position, so only the later ones count as repeated. This comes
      // before the check for a missing host, so a missing host that is repeated is reported as
      // missing once.
      if (chain.indexOf(id) < index) return [{ path, code: 'CHAIN_CYCLE', message: 'Host chain contains a host twice' }]
      if (hostsById.has(id)) return []
      return [{ path, code: 'CHAIN_MISSING', message: 'Host chain references a missing host' }]
    }),
  )
}

export interface EntityRef {
  path: string
  id: string | null | undefined
}

/** The references that must stay within the record's vault. */
export function refsOf(entity: Entity): EntityRef[] {
  switch (entity.type) {
    case 'host':
      return [
        { path: 'parentGroupId', id: entity.parentGroupId },
        ...listRefs('tagIds', entity.tagIds),
        ...configRefs(entity.config),
      ]
    case 'group':
      return [{ path: 'parentGroupId', id: entity.parentGroupId }, ...configRefs(entity.config)]
    case 'identity':
    case 'certificate':
      return [{ path: 'keyId', id: entity.keyId }]
    case 'ca_issued':
      return [{ path: 'caKeyId', id: entity.caKeyId }]
    case 'snippet':
      return [
        { path: 'packageId', id: entity.packageId },
        ...listRefs('targetHostIds', entity.targetHostIds),
        ...listRefs('targetTagRule.tagIds', entity.targetTagRule?.tagIds ?? []),
      ]
    case 'port_forward_rule':
      return [{ path: 'hostId', id: entity.hostId }]
    case 'personal_credential':
      return [
        { path: 'keyId', id: entity.keyId },
        { path: 'identityId', id: entity.identityId },
      ]
    // The other types have no references to check. Because of this default, the compiler does not
    // report a new type that is left out here, and its references would go unchecked.
    default:
      return []
  }
}

export function validateVaultRefs(
  entity: Entity,
  lookup: (id: string) => { vaultId: string; type: EntityType } | null | undefined,
): RuleResult {
  return result(
    refsOf(entity).flatMap(({ path, id }): RuleProblem[] => {
      // An empty reference is not looked up. One whose record is not found passes too: it may
      // simply not be here, and only a record known to be in another vault breaks this rule.
      const target = id ? lookup(id) : null
      if (!target || target.vaultId === entity.vaultId) return []
      return [{ path, code: 'CROSS_VAULT_REF', message: `Referenced ${target.type} is in a different vault` }]
    }),
  )
}

export function validateWorkspace({ tabs }: Pick<WorkspaceTemplate, 'tabs'>): RuleResult {
  return result(
    tabs.flatMap(({ root }, index): RuleProblem[] => {
      const count = countPanes(root)
      if (count <= MAX_PANES_PER_TAB) return []
      const message = `A tab can hold at most ${MAX_PANES_PER_TAB} panes (has ${count})`
      return [{ path: `tabs.${index}.root`, code: 'TOO_MANY_PANES', message }]
    }),
  )
}

type TagName = Pick<Tag, 'id' | 'vaultId' | 'name'>

export function validateTagUnique(tag: TagName, existing: readonly TagName[]): RuleResult {
  // The tag's own id is skipped, so that saving it again under the same name is not a clash.
  const isTaken = existing.some(
    (other) => other.id !== tag.id && other.vaultId === tag.vaultId && tagKey(other.name) === tagKey(tag.name),
  )
  return isTaken
    ? result([{ path: 'name', code: 'TAG_DUPLICATE', message: 'A tag with this name already exists' }])
    : OK
}

function result(errors: RuleProblem[]): RuleResult {
  return errors.length > 0 ? { ok: false, errors } : OK
}

function toMap<Item extends { id: string }>(records: Records<Item>): ReadonlyMap<string, Item> {
  // Arrays have no `get`, which tells the two forms apart. If a list has an id twice, the last
  // record wins.
  return 'get' in records ? records : new Map(records.map((record) => [record.id, record]))
}

function listRefs(path: string, ids: readonly string[]): EntityRef[] {
  // Two tags give the paths tagIds.0 and tagIds.1, so a problem points to one entry.
  return ids.map((id, index) => ({ path: `${path}.${index}`, id }))
}

function configRefs(config: ConfigOverrides): EntityRef[] {
  return [
    // The saved login is not used if the host has a personal one.
    ...(config.credentialsFromPersonal
      ? []
      : [
          { path: 'config.identityId', id: config.identityId },
          { path: 'config.keyId', id: config.keyId },
        ]),
    { path: 'config.startupSnippetId', id: config.startupSnippetId },
    ...listRefs('config.hostChain', config.hostChain ?? []),
  ]
}
