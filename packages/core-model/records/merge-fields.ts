import type { EntityType } from '../base.ts'
import { canonicalJson, isSame } from '../canonical-json.ts'
import { BASE_FIELDS, type FieldRow, RECORD_FIELDS } from './record-fields.ts'
import { contentOf } from './stamps.ts'

// Apart from the schemas, which are too large for a window that only asks whether two edits clash.

type Values = Record<string, unknown>

/** Where both sides have changed the same field since `base`, the result has their version of it. */
export function mergeContent(
  base: object,
  ours: object,
  theirs: { type: EntityType },
): { merged: Values; hasConflict: boolean } {
  const merge = new Merge()
  const rows = rowsIn({ ...BASE_FIELDS, ...RECORD_FIELDS[theirs.type] })
  const merged = merge.record(contentOf(base), contentOf(ours), contentOf(theirs), rows)
  return { merged, hasConflict: merge.hasConflict }
}

type Rows = (name: string) => FieldRow

/** For members of which the table says nothing, and for fields that only a newer version knows. */
const ALONE: FieldRow = { secret: false, merged: 'alone' }
const rowsIn =
  (rows: Readonly<Record<string, FieldRow>>): Rows =>
  (name) =>
    (Object.hasOwn(rows, name) && rows[name]) || ALONE
export const membersOf = (row: FieldRow): Rows =>
  row.merged === 'all members' ? () => row : row.members ? rowsIn(row.members) : () => ALONE

export class Merge {
  hasConflict = false

  record(base: Values, ours: Values, theirs: Values, rows: Rows): Values {
    const merged: Values = {}
    const names = new Set([...Object.keys(theirs), ...Object.keys(ours)])
    const wholes = Map.groupBy(names, (name) => (rows(name).merged.startsWith('with ') ? rows(name).merged : name))
    for (const whole of wholes.values()) {
      const different = whole.filter((name) => !isSame(ours[name], theirs[name]))
      const isTheirs = different.every((name) => isSame(ours[name], base[name]))
      const isOurs = !isTheirs && different.every((name) => isSame(theirs[name], base[name]))
      for (const name of whole) {
        const value = isOurs
          ? ours[name]
          : isTheirs
            ? theirs[name]
            : this.#both(rows(name), base[name], ours[name], theirs[name])
        if (value !== undefined) merged[name] = value
      }
    }
    return merged
  }

  /** The value of a field that both sides have changed. */
  #both(row: FieldRow, base: unknown, ours: unknown, theirs: unknown): unknown {
    if (row.merged === 'members' || row.merged === 'all members') {
      const rows = membersOf(row)
      if (Array.isArray(ours) && Array.isArray(theirs))
        return this.#list(Array.isArray(base) ? base : [], ours, theirs, rows)
      if (isPlain(ours) && isPlain(theirs)) return this.record(isPlain(base) ? base : {}, ours, theirs, rows)
    }
    if (row.merged !== 'by devices') this.hasConflict = true
    return theirs
  }

  /** Keeps the order of their list. What we have added follows. */
  #list(base: readonly unknown[], ours: readonly unknown[], theirs: readonly unknown[], rows: Rows): unknown[] {
    const [before, own, other] = [byKey(base), byKey(ours), byKey(theirs)]
    const merged = this.record(before, own, other, rows)
    return [...new Set([...Object.keys(other), ...Object.keys(own)])].flatMap((key) => {
      // An element that one side has removed stays only if the other has changed it.
      return key in merged ? [merged[key]] : []
    })
  }
}

/** The elements of a list by what identifies them, or by themselves. */
function byKey(list: readonly unknown[]): Values {
  // A prefix, so that no key looks like an integer, which objects always list first.
  const keyOf = (element: unknown) =>
    `=${canonicalJson(isPlain(element) ? (element.id ?? element.name ?? element.regex ?? element) : element)}`
  return Object.fromEntries(list.map((element) => [keyOf(element), element]))
}

const isPlain = (value: unknown): value is Values =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
