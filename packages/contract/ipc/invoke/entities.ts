import { z } from 'zod'
import { EntityType, HostAddress, Id, Port } from '#core-model/base'
import { Vault } from '#core-model/records/entities'
import { ResolvedHost } from '#core-model/hosts/resolved-host'
import { type InvokeTable, Nothing } from '../conventions.ts'
import { BulkHostEdit, EntityInput, EntityView, InverseOp, MoveCopyInput, OpenedEntity } from '../views/entities.ts'

const ids = z.array(Id).min(1)
const JumpAddress = z.object({ username: z.string().nullable(), address: HostAddress, port: Port.nullable() })

export const entityInvokes = {
  'vaults.list': { in: Nothing, out: z.array(Vault) },
  /** With `ids`, only those that still exist. */
  'entities.list': {
    in: z.object({ type: EntityType, vaultId: Id.optional(), ids: z.array(z.string()).optional() }),
    out: z.array(EntityView),
  },
  /** With `isFollowed`, a record that has moved to another vault is found under its old id, too. */
  'entities.get': { in: z.object({ id: Id, isFollowed: z.boolean().optional() }), out: EntityView.nullable() },
  /**
   * An edit names the version that the person had `opened`, so that what others have changed since is kept. It fails with
   * NOT_FOUND if the record was deleted.
   */
  'entities.save': {
    in: z.object({ entity: EntityInput, opened: OpenedEntity.optional() }),
    out: EntityView,
  },
  /** Returns the id for `entities.undoById`, unless the deletion cannot be undone. */
  'entities.delete': { in: z.object({ ids }), out: Id.optional() },
  /** Returns the id for `entities.undoById`. */
  'entities.move': { in: MoveCopyInput, out: Id },
  'entities.undoById': { in: z.object({ undoId: Id }), out: Nothing },
  'entities.moveToGroup': { in: z.object({ ids, parentGroupId: Id.nullable() }), out: InverseOp },
  'entities.undo': { in: z.object({ op: InverseOp }), out: InverseOp },
  'entities.bulkEditHosts': { in: z.object({ ids, edit: BulkHostEdit }), out: InverseOp },
  'entities.copy': { in: MoveCopyInput, out: z.array(Id) },
  'entities.duplicate': { in: z.object({ id: Id }), out: EntityView },
  'hosts.resolve': { in: z.object({ hostId: Id }), out: ResolvedHost },
  /** For a connection that is saved as a host. Returns the ids of its jump hosts, and saves those that are missing. */
  'hosts.saveJumpHosts': { in: z.object({ vaultId: Id, jump: z.array(JumpAddress).max(8) }), out: z.array(Id) },
} satisfies InvokeTable
