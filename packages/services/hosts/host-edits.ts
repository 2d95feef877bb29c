/*
 * Moves hosts and groups, edits several hosts at once, and applies the inverse of either. The
 * exported functions read the records inside a transaction and pass changes to `applyParents` or
 * `applyHostFields`, which save them and build the inverse from what was stored. A change carries
 * the old value `from`, the new value `to`, and in `clear` the route fields that saving had filled
 * in. Undo applies a value just where the record still holds `from`, so later edits survive.
 */
import { isDeepStrictEqual } from 'node:util'
import { errorWithText } from '#core-model/error-text'
import type { BulkHostEdit, InverseOp } from '#contract/ipc/views/entities'
import { Port } from '#core-model/base'
import { validateGroupParent } from '#core-model/records/entity-rules'
import { internalError } from '#core-model/errors'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Group, Host } from '#core-model/hosts/hosts'
import { assertWritable, getVault, throwIfInvalid } from '../vaults/vault-rules.ts'
import type { EntityService } from '../context.ts'
import { ROUTE_FIELDS } from './inherited-route.ts'
import { sortForWrite } from '../records/write-order.ts'

// Each operation is one transaction and returns its inverse, so that undo and redo are the same call.

type RouteField = (typeof ROUTE_FIELDS)[number]
/**
 * `from` is the state that the change expects, `to` the state it leads to. `clear` takes effect
 * when the change also gives the host another parent.
 */
type HostChange = Extract<InverseOp, { kind: 'hostFields' }>['changes'][number]
type HostFields = HostChange['to']
type ParentChange = Extract<InverseOp, { kind: 'setParent' }>['changes'][number]

/** Moves hosts and groups within their vault. Null moves them to the top level. */
export function moveToGroup(entities: EntityService, ids: string[], parentGroupId: string | null): Promise<InverseOp> {
  return entities.transaction(async (inner) => {
    const moves: Move[] = []
    // A repeated id would otherwise yield two moves of one record, and two entries in the inverse.
    for (const id of new Set(ids)) {
      const record = await inner.require(id)
      if (!('config' in record))
        throw internalError('VALIDATION', `Only hosts and groups can be moved to a group (${record.type})`)
      // A fresh move has nothing to clear. Fields to remove come from an earlier move, by way of
      // its inverse.
      moves.push({ record, parentGroupId, clear: [] })
    }
    return applyParents(inner, moves)
  })
}

export function bulkEditHosts(entities: EntityService, ids: string[], edit: BulkHostEdit): Promise<InverseOp> {
  return entities.transaction(async (inner) => {
    const hosts: Host[] = []
    for (const id of new Set(ids)) {
      const record = await inner.require(id)
      if (record.type !== 'host')
        throw internalError('VALIDATION', `Only hosts can be edited together (${record.type})`)
      hosts.push(record)
    }
    // A second element exists when the hosts come from more than one vault. Without any ids both
    // are undefined, the edit is not checked, and the inverse has no changes.
    const [vaultId, otherVaultId] = new Set(hosts.map((host) => host.vaultId))
    if (otherVaultId) throw errorWithText('VALIDATION_oneVault')
    if (vaultId) await checkEdit(inner, vaultId, edit)
    // `from` is read in this same transaction, so `applyHostFields` finds each field unchanged and
    // applies the whole edit.
    const changes = hosts.map((host) => {
      const from = hostFieldsOf(host)
      return { id: host.id, from, to: edited(from, edit), clear: [] }
    })
    return applyHostFields(inner, changes)
  })
}

/** Skips what was deleted or edited meanwhile, and fails if nothing is left to undo. */
export function undo(entities: EntityService, operation: InverseOp): Promise<InverseOp> {
  return entities.transaction(async (inner) => {
    const inverse = await (operation.kind === 'hostFields'
      ? applyHostFields(inner, operation.changes)
      : undoMoves(inner, operation.changes))
    // An operation whose `from` and `to` are equal throughout has nothing to undo and is no
    // conflict. Otherwise an inverse without a difference means that every change was skipped or
    // overtaken.
    if (changesAnything(operation) && !changesAnything(inverse)) throw errorWithText('CONFLICT_undo')
    return inverse
  })
}

const changesAnything = ({ changes }: InverseOp): boolean =>
  changes.some(({ from, to }) => !isDeepStrictEqual(from, to))

async function undoMoves(entities: EntityService, changes: ParentChange[]): Promise<InverseOp> {
  const moves: Move[] = []
  for (const { id, from, to, clear } of changes) {
    const record = await entities.get(id)
    // A record that is gone, or that has moved elsewhere since, keeps its present state.
    if (record && 'config' in record && record.parentGroupId === from) moves.push({ record, parentGroupId: to, clear })
  }
  return applyParents(entities, moves)
}

/**
 * `record` is the state before the move; its parent becomes `to` in the inverse.
 */
interface Move {
  record: Host | Group
  parentGroupId: string | null
  clear: RouteField[]
}

/**
 * Checks the tree that results from all moves together, saves it from the top down, and reports
 * the way back.
 */
async function applyParents(entities: EntityService, moves: Move[]): Promise<InverseOp> {
  for (const vaultId of new Set(moves.map(({ record }) => record.vaultId)))
    assertWritable(await getVault(entities.context, vaultId))
  const groups = new Map<string, Group>((await entities.listAll('group')).map((group) => [group.id, group]))
  const moved = moves.map(({ record, parentGroupId, clear }) => {
    return { ...record, parentGroupId, config: without(record.config, clear) }
  })
  // Puts the moved groups into the map without checking for cycles yet. When A goes under B and B
  // to the top, B's old place below A would look like a cycle until B is replaced too. A null
  // parent stands in as the record itself, which passes the vault check.
  for (const record of moved) {
    const parent = record.parentGroupId === null ? record : groups.get(record.parentGroupId)
    if (!parent) throw internalError('VALIDATION', 'Parent group not found')
    if (parent.vaultId !== record.vaultId)
      throw internalError('VALIDATION', 'A group can only hold items of its own vault')
    if (record.type === 'group') groups.set(record.id, record)
  }
  for (const { id, parentGroupId } of moved) throwIfInvalid(validateGroupParent(id, parentGroupId, groups))

  // Ordered from the top of the new tree downwards, so that no intermediate state has a cycle that the result does not
  // have.
  const order = new Map(sortForWrite([...groups.values()]).map(({ id }, index) => [id, index]))
  // Hosts are not in `order`, so they get `order.size` and come after all groups.
  moved.sort((a, b) => (order.get(a.id) ?? order.size) - (order.get(b.id) ?? order.size))
  const added = new Map<string, RouteField[]>()
  for (const record of moved) {
    // The saved config can hold more than was passed in, because a record that leaves its group
    // may take over route fields. They are noted so that an undo can remove them again.
    const { config } = await entities.save(record)
    added.set(record.id, addedRoute(record.config, config))
  }
  // Swaps the direction. A host moved from G to the top level gives `from: null, to: G`, with the
  // fields it received in `clear`.
  const changes = moves.map(({ record: { id, parentGroupId: to }, parentGroupId: from }) => {
    return { id, from, to, clear: added.get(id) ?? [] }
  })
  return { kind: 'setParent', changes }
}

/** What a record has received because it left its group. */
function addedRoute(before: ConfigOverrides, after: ConfigOverrides): RouteField[] {
  // Null counts as received, since it is a value of its own; undefined means inherited. Just names
  // are returned, which keeps proxy passwords out of the inverse.
  return ROUTE_FIELDS.filter((field) => before[field] === undefined && after[field] !== undefined)
}

function without(config: ConfigOverrides, fields: readonly RouteField[]): ConfigOverrides {
  // Works on a copy, as the record before the move is still needed for the inverse.
  const rest = { ...config }
  for (const field of fields) delete rest[field]
  return rest
}

async function checkEdit(entities: EntityService, vaultId: string, edit: BulkHostEdit): Promise<void> {
  assertWritable(await getVault(entities.context, vaultId))
  const check = async (type: 'tag' | 'identity' | 'key' | 'group', id: string) => {
    // A missing record and one of another type fail alike, so a group id given as identity reads
    // as "Identity not found".
    const record = await entities.get(id)
    const what = { tag: 'Tag', identity: 'Identity', key: 'Key', group: 'Group' }[type]
    if (record?.type !== type) throw internalError('VALIDATION', `${what} not found`, { id })
    if (record.vaultId !== vaultId) throw errorWithText('CROSS_VAULT_REF', { id })
  }
  const { addTagIds = [], removeTagIds = [], identityId, keyId, parentGroupId, sshPort } = edit
  // Tags to be removed are checked as well, so an unknown id is refused even there.
  for (const id of [...addTagIds, ...removeTagIds]) await check('tag', id)
  // Null, undefined and `inherit` refer to no record.
  if (identityId && identityId !== 'inherit') await check('identity', identityId)
  if (keyId && keyId !== 'inherit') await check('key', keyId)
  if (parentGroupId) await check('group', parentGroupId)
  if (typeof sshPort === 'number' && !Port.safeParse(sshPort).success)
    throw internalError('VALIDATION', 'Port must be 1 to 65535')
}

/**
 * Tags are added before the removal, so an id in both lists ends up removed: `[dropped, kept]`
 * plus `[added, dropped]` without `[dropped]` gives `[kept, added]`.
 */
function edited(fields: HostFields, edit: BulkHostEdit): HostFields {
  // Defaults replace undefined alone. Null passes through as a choice: top level for the parent,
  // explicitly none for identity and key.
  const { addTagIds = [], removeTagIds = [], parentGroupId = fields.parentGroupId } = edit
  const { identityId = fields.identityId, keyId = fields.keyId, sshPort = fields.sshPort } = edit
  return {
    tagIds: [...new Set([...fields.tagIds, ...addTagIds])].filter((id) => !removeTagIds.includes(id)),
    parentGroupId,
    identityId: identityId === 'inherit' ? undefined : identityId,
    keyId: keyId === 'inherit' ? undefined : keyId,
    sshPort: sshPort === 'inherit' ? undefined : sshPort,
  }
}

/**
 * Picks the fields that a bulk edit can change. An inverse is built from these, so other config
 * such as a password never enters it.
 */
function hostFieldsOf({ tagIds, parentGroupId, config: { identityId, keyId, sshPort } }: Host): HostFields {
  return { tagIds: [...tagIds], parentGroupId, identityId, keyId, sshPort }
}

async function applyHostFields(entities: EntityService, changes: HostChange[]): Promise<InverseOp> {
  const inverse: HostChange[] = []
  for (const { id, from, to, clear } of changes) {
    const host = await entities.get(id)
    if (host?.type !== 'host') continue
    const now = hostFieldsOf(host)
    // Takes the new value if the field still has the expected one, and otherwise keeps what is
    // there. With `from` 2222 and a present port of 2200, the port stays 2200.
    const next = <Name extends keyof HostFields>(name: Name) => (now[name] === from[name] ? to[name] : now[name])
    const parentGroupId = next('parentGroupId')
    const config = {
      ...host.config,
      identityId: next('identityId'),
      keyId: next('keyId'),
      sshPort: next('sshPort'),
    }
    // Route fields are cleared just when the parent really changes. If the host was moved again
    // since, it stays there and keeps them.
    const moved = {
      ...host,
      parentGroupId,
      tagIds: changedTags(now.tagIds, from.tagIds, to.tagIds),
      config: parentGroupId === now.parentGroupId ? config : without(config, clear),
    }
    const saved = await entities.save(moved)
    // `from` is read off the saved host, as saving may have filled in fields such as the port. A
    // later undo would otherwise take them for someone's edit.
    inverse.push({ id, from: hostFieldsOf(saved), to: now, clear: addedRoute(moved.config, saved.config) })
  }
  return { kind: 'hostFields', changes: inverse }
}

function changedTags(now: string[], from: string[], to: string[]): string[] {
  // Their order is part of what an undo restores.
  if (isDeepStrictEqual(now, from)) return to
  // Drops the tags that the change removes and keeps those added since. For now `[kept, added,
  // later]`, from `[kept, added]` and to `[kept]`, this leaves `[kept, later]`.
  const kept = now.filter((id) => to.includes(id) || !from.includes(id))
  // Tags that the change brings in go to the end, unless the host already has them.
  const added = to.filter((id) => !from.includes(id) && !now.includes(id))
  return [...kept, ...added]
}
