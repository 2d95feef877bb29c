/*
 * Converts a host to form values and back, and handles its tags in between. Tags are held as ids
 * of existing ones plus names that have none yet. The caller has to turn those names into ids
 * before it builds the host, which is why the final ids are passed in separately.
 */
import type { Host, Tag } from '#core-model/hosts/hosts'
import { type OsId, canonicalOsId } from '#core-model/hosts/os-catalogue'
import { tagKey } from '#core-model/records/tags'
import { errorText } from '../../../../validation/error-text.ts'
import { validateHostAddress, validateName } from '../../../../validation/fields.ts'
import type { HostPrefill } from '../../screen/dialog-props.ts'
import { type ConfigDraft, joinConfig, splitConfig } from '../config/draft.ts'
import { type Errors, configErrors } from '../config/validation.ts'

export interface HostDraft extends ConfigDraft, Pick<Host, 'label' | 'address' | 'parentGroupId' | 'tagIds' | 'notes'> {
  /** Names that match no tag in the vault. Their tags are created when the host is saved. */
  newTagNames: readonly string[]
  osOverride: OsId | null
}

/**
 * A missing label falls back to the address, but a label that is stored as empty text stays empty,
 * since defaults apply only to undefined.
 */
export function draftFrom(host: Partial<Host> & Pick<Host, 'parentGroupId'>): HostDraft {
  const { address = '', label = address, parentGroupId, tagIds = [], notes = '' } = host
  const osOverride = canonicalOsId(host.osOverride)
  return { label, address, parentGroupId, tagIds, notes, newTagNames: [], osOverride, ...splitConfig(host.config) }
}

/**
 * The group comes after the prefill, so it wins over any group in there.
 */
export const newDraft = (parentGroupId: string | null, prefill?: HostPrefill): HostDraft =>
  draftFrom({ ...prefill, parentGroupId })

/** All errors except those of the jump chain, which depends on inherited settings. */
export const hostDraftErrors = (draft: HostDraft): Errors => ({
  label: errorText(validateName(draft.label)),
  address: errorText(validateHostAddress(draft.address.trim())),
  ...configErrors(draft),
})

export function hostFromDraft(base: Omit<Host, keyof HostDraft>, draft: HostDraft, tagIds: string[]): Host {
  const { parentGroupId, notes, osOverride } = draft
  const [label, address] = [draft.label.trim(), draft.address.trim()]
  const host: Host = { ...base, label, address, parentGroupId, tagIds, notes, config: joinConfig(draft) }
  // The base can be a stored host that still carries an override, so clearing the choice has to
  // delete the property.
  if (osOverride) host.osOverride = osOverride
  else delete host.osOverride
  return host
}

export function findTag(tags: readonly Tag[], name: string): Tag | undefined {
  // Both names are compared by their tag key, not by their exact spelling.
  return tags.find((tag) => tagKey(tag.name) === tagKey(name))
}

export function shownTagNames({ tagIds, newTagNames }: HostDraft, tags: readonly Tag[]): string[] {
  // An id without a matching tag yields no name, so it is not shown.
  return [...tagIds.flatMap((id) => tags.find((tag) => tag.id === id)?.name ?? []), ...newTagNames]
}

/** Applies the complete list of names. Ids of unknown tags stay on the host. */
export function changeTags({ tagIds }: HostDraft, names: readonly string[], tags: readonly Tag[]) {
  // Such ids have no visible name, so their absence from the names does not mean that they were
  // removed. With ids t1 and t9, where only t1 is known as "prod", the names "prod" and "new" give
  // the ids t9 and t1, and "new" as a new name.
  const unseen = tagIds.filter((id) => !tags.some((tag) => tag.id === id))
  return {
    tagIds: [...new Set([...unseen, ...names.flatMap((name) => findTag(tags, name)?.id ?? [])])],
    newTagNames: names.filter((name) => !findTag(tags, name)),
  }
}
