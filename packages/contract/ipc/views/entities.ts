import { z } from 'zod'
import { type EntityType, Id, Port } from '#core-model/base'
import { ENTITY_SCHEMAS, RowMeta } from '#core-model/records/entities'
import type { OwnSecret } from '#core-model/records/record-fields'

const { key, identity, personal_credential: credential, ...others } = ENTITY_SCHEMAS
const withoutOwnSecrets = Object.values(others satisfies { [Type in keyof typeof others]: Unless<OwnSecret<Type>> })
type Unless<Secret> = [Secret] extends [never] ? z.ZodObject : never

const keySecrets = { privateKey: true, passphrase: true } as const satisfies Record<OwnSecret<'key'>, true>
const loginSecrets = { password: true } as const satisfies Record<OwnSecret<'identity' | 'personal_credential'>, true>
/** A window only learns whether there is a secret. */
const savedKeySecrets = { hasPrivateKey: z.boolean().optional(), hasPassphrase: z.boolean().optional() }
const savedPassword = { hasPassword: z.boolean().optional() }

/** A record that a window sends to be saved. If a secret field is omitted, the stored secret is kept. */
const input = z.discriminatedUnion('type', [
  key.partial(keySecrets).extend(savedKeySecrets),
  identity.partial(loginSecrets).extend(savedPassword),
  credential.extend(savedPassword),
  ...withoutOwnSecrets,
])
export type EntityInput = z.infer<typeof input>
// Declared explicitly here and below, because otherwise every request would repeat all 17 records in its declaration.
export const EntityInput: z.ZodType<EntityInput, z.input<typeof input>> = input

/** By which a window can tell whether a secret has changed. They reveal nothing else of it. */
const SecretStamps = z.object({ secretStamps: z.record(z.string(), z.string()).optional() })

/**
 * A record as windows receive it. The schema omits secret fields, so a secret that a handler has left in is removed.
 */
const shown = [
  key.omit(keySecrets).extend(savedKeySecrets),
  identity.omit(loginSecrets).extend(savedPassword),
  credential.omit(loginSecrets).extend(savedPassword),
  ...withoutOwnSecrets,
] as const
type Shown = (typeof shown)[number]
/** The version of a record that a person began to edit. */
export type OpenedEntity<Type extends EntityType = EntityType> = Extract<
  z.infer<Shown> & z.infer<typeof SecretStamps>,
  { type: Type }
>
export const OpenedEntity = z.lazy(() => union(SecretStamps.shape)) as z.ZodType<OpenedEntity, z.input<Shown>>

/** `EntityView<'host'>` is the type for hosts. */
export type EntityView<Type extends EntityType = EntityType> = OpenedEntity<Type> & RowMeta
/**
 * Validating a list blocks the event loop. Adding the metadata to each variant, and compiling the schema, takes a third
 * of the time of an intersection. The compiler cannot infer the type of this, so it is declared.
 */
export const EntityView = z.lazy(() => z.compile(union({ ...SecretStamps.shape, ...RowMeta.shape }))) as z.ZodType<
  EntityView,
  z.input<Shown> & RowMeta
>

function union(shape: z.ZodRawShape): z.ZodType {
  const [first, ...rest] = shown.map((variant: z.ZodObject) => variant.safeExtend(shape))
  return z.discriminatedUnion('type', [first!, ...rest])
}

export const MoveCopyInput = z.object({
  ids: z.array(Id).min(1),
  targetVaultId: Id,
  /** Null or undefined means the top level of the target vault. */
  targetGroupId: Id.nullable().optional(),
  /**
   * "move-links" also deletes the personal credentials that are linked to moved items. "keep-personal" converts the
   * logins of hosts that are copied from the personal vault to personal credentials.
   */
  linkMode: z.enum(['copy-links', 'move-links', 'keep-personal']).optional(),
})
export type MoveCopyInput = z.infer<typeof MoveCopyInput>

/** The host's settings are omitted if it inherits them. */
const bulkFields = z.object({
  tagIds: z.array(Id),
  parentGroupId: Id.nullable(),
  identityId: Id.nullable().optional(),
  keyId: Id.nullable().optional(),
  sshPort: Port.optional(),
})
/** Fields that the record has only since it left its group. */
const clear = z.array(z.enum(['sshPort', 'telnetPort', 'hostChain', 'proxy', 'username']))

/** Reverses a move into a group, or a bulk edit. A field that no longer is as in `from` has been edited since, and stays. */
export const InverseOp = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('setParent'),
    changes: z.array(z.object({ id: Id, from: Id.nullable(), to: Id.nullable(), clear })),
  }),
  z.object({
    kind: z.literal('hostFields'),
    changes: z.array(z.object({ id: Id, from: bulkFields, to: bulkFields, clear })),
  }),
])
export type InverseOp = z.infer<typeof InverseOp>

/** Omitted fields are not changed. "inherit" removes the host's own value. */
export const BulkHostEdit = z.object({
  addTagIds: z.array(Id).optional(),
  removeTagIds: z.array(Id).optional(),
  identityId: z
    .union([Id, z.literal('inherit')])
    .nullable()
    .optional(),
  keyId: z
    .union([Id, z.literal('inherit')])
    .nullable()
    .optional(),
  sshPort: z.union([Port, z.literal('inherit')]).optional(),
  parentGroupId: Id.nullable().optional(),
})
export type BulkHostEdit = z.infer<typeof BulkHostEdit>
