import type { Group, Host } from '#core-model/hosts/hosts'
import type { ImportDraft } from '#core-model/records/import-records'
import { yieldIfOverdue } from '#store/time-slice'

export interface SavedGroups {
  /** The saved groups of the draft's, by their draft ids. */
  ids: Map<string, string>
  /** The draft ids of the hosts that are saved in the group that the draft names, or further inside. */
  settled: Set<string>
}

/**
 * Finds groups by the saved hosts that a draft means. They may have been moved into another group since the last import, and
 * new hosts need their jump host, too.
 */
export async function savedGroupsOf(
  { hosts, groups }: ImportDraft,
  existing: ReadonlyMap<string, Host | undefined>,
  saved: readonly Group[],
): Promise<SavedGroups> {
  const found: SavedGroups = { ids: new Map(), settled: new Set() }
  const byId = new Map(saved.map((group) => [group.id, group]))
  const drafts = new Map(groups.map((group) => [group.draftId, group]))
  for (const { draftId, parentDraftId } of hosts) {
    await yieldIfOverdue()
    let group = byId.get(existing.get(draftId)?.parentGroupId ?? '')
    for (let at = drafts.get(parentDraftId ?? ''); at; at = drafts.get(at.parentDraftId ?? '')) {
      while (group && group.name !== at.name) group = byId.get(group.parentGroupId ?? '')
      if (!group) break
      found.settled.add(draftId)
      if (!found.ids.has(at.draftId)) found.ids.set(at.draftId, group.id)
      group = byId.get(group.parentGroupId ?? '')
    }
  }
  return found
}
