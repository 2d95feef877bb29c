import { z } from 'zod'
import { type EntityType, Id, Port } from '#core-model/base'
import { ENTITY_SCHEMAS, RowMeta } from '#core-model/records/entities'

const { key, identity, personal_credential: credential, ...others } = ENTITY_SCHEMAS
const withoutOwnSecrets = Object.values(others)

const savedKeySecrets = { hasPrivateKey: z.boolean().optional(), hasPassphrase: z.boolean().optional() }
const savedPassword = { hasPassword: z.boolean().optional() }

/** A record as a window sends it to be saved. A secret member left out keeps the stored secret. */
const input = z.discriminatedUnion('type', [
  key.partial({ privateKey: true, passphrase: true }).extend(savedKeySecrets),
  identity.partial({ password: true }).extend(savedPassword),
  credential.extend(savedPassword),
  ...withoutOwnSecrets,
])
export type EntityInput = z.infer<typeof input>
// Written out here and below: every request would otherwise repeat the 17 records in its declaration.
export const EntityInput: z.ZodType<EntityInput, z.input<typeof input>> = input

/** A record as a window gets it. The secret members are not named, so one that was left in goes no further. */
const shown = [
  key.omit({ privateKey: true, passphrase: true }).extend(savedKeySecrets),
  identity.omit({ password: true }).extend(savedPassword),
  credential.omit({ password: true }).extend(savedPassword),
  ...withoutOwnSecrets,
] as const
type Shown = (typeof shown)[number]
/** `EntityView<'host'>` is a host's. */
export type EntityView<Type extends EntityType = EntityType> = Extract<z.infer<Shown> & RowMeta, { type: Type }>
/**
 * A listing holds the event loop up while it is checked. With the row's members in each variant, and compiled, that
 * takes a third of the time of an intersection; the compiler cannot follow it, so the type is stated.
 */
export const EntityView = z.lazy((): z.ZodType => {
  const [first, ...rest] = shown.map((variant: z.ZodObject) => variant.safeExtend(RowMeta.shape))
  return z.compile(z.discriminatedUnion('type', [first!, ...rest]))
}) as z.ZodType<EntityView, z.input<Shown> & RowMeta>

export const MoveCopyInput = z.object({
  ids: z.array(Id).min(1),
  targetVaultId: Id,
  /** Null or absent: the top level of the target vault. */
  targetGroupId: Id.nullable().optional(),
  /**
   * "move-links" also deletes the personal credentials linked to moved items; "keep-personal" moves the logins of
   * copied hosts from the personal vault into personal credentials.
   */
  linkMode: z.enum(['copy-links', 'move-links', 'keep-personal']).optional(),
})
export type MoveCopyInput = z.infer<typeof MoveCopyInput>

/** The undo of a move into a group or of a bulk edit. */
export const InverseOp = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('setParent'),
    changes: z.array(z.object({ id: Id, parentGroupId: Id.nullable() })),
  }),
  z.object({
    kind: z.literal('hostFields'),
    changes: z.array(
      z.object({
        id: Id,
        tagIds: z.array(Id),
        parentGroupId: Id.nullable(),
        set: z.object({ identityId: Id.nullable().optional(), sshPort: Port.optional() }),
        /** The host had no value of its own and inherited it. */
        clear: z.array(z.enum(['identityId', 'sshPort'])),
      }),
    ),
  }),
])
export type InverseOp = z.infer<typeof InverseOp>

/** An absent member leaves that field of every host as it is; "inherit" removes the host's own value. */
export const BulkHostEdit = z.object({
  addTagIds: z.array(Id).optional(),
  removeTagIds: z.array(Id).optional(),
  identityId: z
    .union([Id, z.literal('inherit')])
    .nullable()
    .optional(),
  sshPort: z.union([Port, z.literal('inherit')]).optional(),
  parentGroupId: Id.nullable().optional(),
})
export type BulkHostEdit = z.infer<typeof BulkHostEdit>
