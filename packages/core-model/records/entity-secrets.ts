import type { EntityType } from '../base.ts'
import type { Entity } from './entities.ts'
import { type FieldRow, RECORD_FIELDS } from './record-fields.ts'

/** Replaces a saved secret in windows. They send it back if the person has not typed a new one. */
export const SECRET_PLACEHOLDER = '••••••••'

export interface Secret {
  /** The path with dots, such as "proxy.password". Devices store secrets under these names. */
  name: string
  path: readonly string[]
  /** Whether the host lets somebody in with it. */
  isLogin: boolean
}
/** Null ends the inheritance of a setting. A missing secret is undefined. */
export type SecretValue = string | null | undefined

/** The secrets among the settings of a host or a group. */
export const SETTING_SECRETS = secretsIn(RECORD_FIELDS.host.config.members)

/** The same in the settings that a host has in the end. */
export const RESOLVED_SECRETS = SETTING_SECRETS.map((secret) => ({
  ...secret,
  path: secret.path.toSpliced(1, 0, 'value'),
}))

const SECRETS: ReadonlyMap<string, readonly Secret[]> = new Map(
  Object.entries(RECORD_FIELDS).map(([type, rows]) => [type, secretsIn(rows)]),
)

/** All secrets of a record. */
export function entitySecretValues(entity: Entity): string[] {
  const values: string[] = []
  // Plain loops for speed, because a library has tens of thousands of records.
  for (const secret of secretFieldsOf(entity.type)) {
    const value = secretIn(entity, secret)
    if (value) values.push(value)
  }
  return values
}

/** The names of all secret fields, wherever they are. */
export const SECRET_NAMES: ReadonlySet<string> = new Set(
  [...SECRETS.values()].flatMap((secrets) => secrets.map(({ path }) => path.at(-1)!)),
)

export const secretFieldsOf = (type: EntityType): readonly Secret[] => SECRETS.get(type) ?? []

export function secretIn(holder: object | undefined, { path }: Secret): SecretValue {
  let value: unknown = holder
  for (const name of path) value = Reflect.get(Object(value), name)
  return typeof value === 'string' || value === null ? value : undefined
}

/** Copies an object with other secrets. `change` is also asked for a missing one; undefined removes it. */
export function mapSecrets<Holder extends object, Kind extends Secret>(
  holder: Holder,
  secrets: readonly Kind[],
  change: (value: SecretValue, secret: Kind) => SecretValue,
): Holder {
  return secrets.reduce(
    (mapped, secret) => withSecret(mapped, secret.path, change(secretIn(mapped, secret), secret)),
    holder,
  )
}

/** Does not create the object that a missing secret would be in. */
function withSecret<Holder extends object>(holder: Holder, path: readonly string[], value: SecretValue): Holder {
  const [name = '', ...rest] = path
  const before: unknown = Reflect.get(holder, name)
  const inner = typeof before === 'object' && before !== null ? withSecret(before, rest, value) : before
  const after = rest.length > 0 ? inner : value
  if (after === before) return holder
  const copy = { ...holder, [name]: after }
  if (after === undefined) Reflect.deleteProperty(copy, name)
  return copy
}

function secretsIn(rows: Readonly<Record<string, FieldRow>>, above: readonly string[] = []): Secret[] {
  return Object.entries(rows).flatMap(([field, { secret, members = {} }]) => {
    const path = [...above, field]
    const own = { name: path.join('.'), path, isLogin: secret === 'login' }
    return [...(secret ? [own] : []), ...secretsIn(members, path)]
  })
}
