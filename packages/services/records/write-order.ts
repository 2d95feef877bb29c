/*
 * Orders records so that those referred to are written first: by type, and parent groups before
 * the groups inside them.
 */
import type { EntityType } from '#core-model/base'
import type { Entity } from '#core-model/records/entities'

/** Each type comes after the types that it refers to. Types that are not listed come last. */
const WRITE_ORDER: readonly EntityType[] = [
  'tag',
  'snippet_package',
  'key',
  'certificate',
  'identity',
  'snippet',
  'group',
  'host',
  'port_forward_rule',
  'known_host',
  'workspace_template',
  'connection_history',
  'command_history',
  'session_log',
  'synced_settings',
]

export function sortForWrite<Sorted extends Readonly<Entity>>(records: readonly Sorted[]): Sorted[] {
  const parents = new Map<string | null, string | null>()
  for (const record of records) if (record.type === 'group') parents.set(record.id, record.parentGroupId)
  const depthOf = ({ id }: Sorted): number => {
    const line = new Set<string | null>()
    // For groups a > b > c, c gives 3 and a gives 1. A parent outside `records` is not counted,
    // and a circle of parents ends at the first repeated id.
    for (let at: string | null = id; parents.has(at) && !line.has(at); at = parents.get(at) ?? null) line.add(at)
    return line.size
  }
  const byType = Map.groupBy(records, ({ type }) => type)
  byType.get('group')?.sort((a, b) => depthOf(a) - depthOf(b))
  // The Set keeps first positions, so unlisted types follow once each.
  return [...new Set([...WRITE_ORDER, ...byType.keys()])].flatMap((type) => byType.get(type) ?? [])
}
