/*
 * Turns the counts of held deletions into translated lines. Types listed in NAMED get their own
 * line, in the key order of byType, and the remaining types are summed into one last line.
 */
import type { HeldDeletions } from '#core-model/account/sync-records'
import { i18n } from '../../../i18n/i18n.ts'

const NAMED = ['host', 'group', 'identity', 'key', 'snippet', 'known_host', 'port_forward_rule'] as const

/** One line for each common type of record, and one for all others. */
export function heldLines({ byType }: HeldDeletions): string[] {
  const lines: string[] = []
  const others = { remove: 0, of: 0 }
  for (const [type, { remove, of }] of Object.entries(byType)) {
    const named = NAMED.find((known) => known === type)
    if (named) lines.push(i18n.t(`account:held.type.${named}`, { remove, of, count: of }))
    else {
      others.remove += remove
      others.of += of
    }
  }
  // Two unlisted types with 1 of 4 and 2 of 6 become one line with 3 of 10. A sum of zero adds no
  // line.
  if (others.remove > 0) lines.push(i18n.t('account:held.type.other', { ...others, count: others.of }))
  return lines
}
